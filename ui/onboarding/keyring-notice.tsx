import { KeyRound } from 'lucide-react';
import type { OnboardingStatus } from '../../src/shared/platform-contracts/zivra-account.ts';
import { OnboardingNotice } from './onboarding-notice.tsx';

const TEXTS = {
  missing:
    'This computer has no keyring, so Zivra cannot keep you signed in or store an AI account. On Debian, install gnome-keyring. Then start Zivra again.',
  locked:
    'Your keyring is locked, so Zivra cannot keep you signed in or store an AI account. Start Zivra again and enter the password of the keyring when you are asked for it.',
};

/** Without a keyring, whatever the user signs in to or pastes here would be refused or soon forgotten. */
export function KeyringNotice({ problem }: { problem: NonNullable<OnboardingStatus['keyring']> }) {
  return (
    <OnboardingNotice tone="amber" icon={<KeyRound />}>
      {TEXTS[problem]}
    </OnboardingNotice>
  );
}
