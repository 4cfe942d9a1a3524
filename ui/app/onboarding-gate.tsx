import { useEffect } from 'react';
import { Outlet } from 'react-router';
import { useStore } from 'zustand';
import { needsOnboarding, OnboardingStore, startOnboarding } from './onboarding-store.ts';
import { UnbuiltPage } from './unbuilt-page.tsx';

/** Shows the shell to a user who is signed in and through with the first run, and the first run to everybody else. */
export function OnboardingGate() {
  const status = useStore(OnboardingStore, (it) => it.status);
  useEffect(startOnboarding, []);
  if (!status) return <div className="blank-window" />;
  if (needsOnboarding(status)) return <UnbuiltPage title="Sign in" />;
  return <Outlet />;
}
