/*
 * Joins the shared profile store with loading and editing for a component. When the view becomes
 * active the profile is loaded, or created if loading finds none, and a failure is kept in local
 * state.
 */
import { use, useCallback, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import type { AppClient } from '../../src/shared/sdk/client/app-client.ts';
import type { ProfileField } from '../../src/shared/sdk/index.ts';
import { failureText } from '../bridge/failure-text.ts';
import { ViewActiveContext } from '../kit/view-active.ts';
import { createProfile, loadProfile, saveProfile } from './profile-saving.ts';
import { ProfileStore } from './profile-stores.ts';

/** The profile as the user has it, and what to do with it. Read anew whenever its page comes on screen. */
export function useProfile(client: AppClient) {
  const profile = useStore(ProfileStore, (it) => it.profile);
  const isActive = use(ViewActiveContext);
  const [failure, setFailure] = useState<string | null>(null);

  const load = useCallback(() => {
    // Belongs to this one call. The returned function, run as the effect's cleanup, sets it, so a
    // load that was left behind neither creates a profile nor shows its failure.
    let isLate = false;
    const create = async () => {
      if (!(await loadProfile(client)) && !isLate) await createProfile(client);
    };
    setFailure(null);
    create().catch((error) => isLate || setFailure(failureText(error, 'Failed to load profile')));
    return () => {
      isLate = true;
    };
  }, [client]);
  useEffect(() => (isActive ? load() : undefined), [isActive, load]);

  const edit = useCallback(
    (change: (fields: ProfileField[]) => ProfileField[]) => {
      // Read at the time of the call rather than taken from the render, so `edit` works on the
      // current fields and stays the same function while the profile changes.
      const { profile: current } = ProfileStore.getState();
      if (!current) return;
      saveProfile(client, { ...current, fields: change(current.fields) }).catch(() => {}); // the save indicator tells
    },
    [client],
  );
  const saveAgain = () => edit((fields) => fields);

  return { profile, failure, load, edit, saveAgain };
}
