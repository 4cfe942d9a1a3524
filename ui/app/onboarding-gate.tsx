import { lazy, Suspense, useEffect } from 'react';
import { Outlet } from 'react-router';
import { useStore } from 'zustand';
import { needsOnboarding, OnboardingStore, startOnboarding } from './onboarding-store.ts';

// Most starts never need it.
const OnboardingFlow = lazy(async () => {
  const { OnboardingFlow } = await import('../onboarding/onboarding-flow.tsx');
  return { default: OnboardingFlow };
});

/** Shows the shell to a user who is signed in and through with the first run, and the first run to everybody else. */
export function OnboardingGate() {
  const status = useStore(OnboardingStore, (it) => it.status);
  useEffect(startOnboarding, []);
  if (!status) return <BlankWindow />;
  if (!needsOnboarding(status)) return <Outlet />;
  return (
    <Suspense fallback={<BlankWindow />}>
      <OnboardingFlow status={status} />
    </Suspense>
  );
}

/** Nothing but the strip by which the user moves the window. */
const BlankWindow = () => <div className="drag-strip" />;
