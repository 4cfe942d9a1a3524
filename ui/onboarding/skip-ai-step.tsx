/*
 * Warns what will not work without an AI account and lets the user go back or continue. It holds
 * no state; both choices are left to the callbacks.
 */
import { Button } from '../kit/index.ts';
import { OnboardingNotice } from './onboarding-notice.tsx';

export function SkipAiStep({ onBack, onContinue }: { onBack(): void; onContinue(): void }) {
  return (
    <>
      <h2>Continue without an AI account?</h2>
      <OnboardingNotice tone="amber">Chat and apps cannot answer until you connect one.</OnboardingNotice>
      <p className="muted">You can connect an account at any time in Access › Add account.</p>
      <footer>
        <Button onClick={onBack}>Go back</Button>
        <Button variant="primary" onClick={onContinue}>
          Continue anyway
        </Button>
      </footer>
    </>
  );
}
