/*
 * Shows which account is signed in and lets the user sign out of it. The address comes from the
 * onboarding store, and signing out goes through that store's actions.
 */
import { useState } from 'react';
import { useStore } from 'zustand';
import { OnboardingStore, onboardingActions } from '../app/onboarding-store.ts';
import { UiLogger } from '../app/ui-logger.ts';
import { Button } from '../kit/index.ts';

const log = UiLogger('settings');

export function AccountSettingsRow() {
  // Undefined while there is no status; the row then says only "Signed in".
  const email = useStore(OnboardingStore, (it) => it.status?.email);
  const [isBusy, setBusy] = useState(false);

  async function signOut() {
    setBusy(true); // for good, where it succeeds: the first run then takes the place of the page
    try {
      await onboardingActions.signOut();
    } catch {
      log.warn('sign out failed');
      // Only a failure frees the button, so the user can try again.
      setBusy(false);
    }
  }

  return (
    <div className="line">
      <span className="ellipsis" title={email ?? undefined}>
        {email ? `Signed in as ${email}` : 'Signed in'}
      </span>
      <Button size="sm" disabled={isBusy} onClick={signOut}>
        Sign out
      </Button>
    </div>
  );
}
