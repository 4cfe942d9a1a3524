import { useEffect } from 'react';
import { useStore } from 'zustand';
import { capClient } from '../bridge/calls.ts';
import { AppsStore } from './apps-store.ts';
import { isProfileComplete } from './profile-completeness.ts';
import { setSidebarBadge } from './sidebar-badges.ts';

/** Keeps the dot beside the Profile app: its profile lacks something that is required. */
export function useProfileBadge(): void {
  const isReady = useStore(AppsStore, ({ apps }) =>
    apps.some(({ id, state }) => id === 'profile' && state === 'ready'),
  );
  useEffect(() => {
    if (!isReady) return setSidebarBadge('profile', false);
    let isLate = false;
    capClient('profile')
      .call('profile.get', {})
      .then(({ profile }) => {
        if (!isLate) setSidebarBadge('profile', profile !== null && !isProfileComplete(profile));
      })
      .catch(() => {}); // the dot stays as it was
    return () => {
      isLate = true;
    };
  }, [isReady]);
}
