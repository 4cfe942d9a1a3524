import { useEffect } from 'react';
import { Outlet } from 'react-router';
import { useStore } from 'zustand';
import { OnboardingFlow } from '../onboarding/onboarding-flow.tsx';
import { needsOnboarding, OnboardingStore, startOnboarding } from './onboarding-store.ts';

/** Shows the shell to a user who is signed in and through with the first run, and the first run to everybody else. */
export function OnboardingGate() {
  const status = useStore(OnboardingStore, (it) => it.status);
  useEffect(startOnboarding, []);
  if (!status) return <div className="blank-window" />;
  if (needsOnboarding(status)) return <OnboardingFlow status={status} />;
  return <Outlet />;
}
