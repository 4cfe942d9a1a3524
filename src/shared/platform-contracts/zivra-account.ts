import Type from 'typebox';
import { mutate, read, subscribe } from '../sdk/contract.ts';
import { closed, text } from '../sdk/schemas.ts';
import { describedObject } from './schemas.ts';

export interface OnboardingStatus {
  signedIn: boolean;
  email: string | null;
  done: boolean;
  /** Why nothing secret can be stored on this computer; absent where it can. */
  keyring?: 'missing' | 'locked';
}

export interface OnboardingConfig {
  /** How long a code is valid. */
  codeMinutes: number;
  /** The code comes in a notification: there is no server that could send an e-mail. */
  codesAreShown?: boolean;
  supportEmail: string;
  termsUrl: string;
  privacyUrl: string;
}

export interface ZivraSignInState {
  pending: 'email' | null;
  /** The address of the sign-in that waits. */
  email: string | null;
  error: 'invalid_email' | 'send_failed' | 'invalid_code' | 'exchange_failed' | 'callback_failed' | 'timeout' | null;
}

const Status = describedObject<OnboardingStatus>();
const SignInState = describedObject<ZivraSignInState>();

export const zivraAccountContracts = {
  'onboarding.status': subscribe(closed({}), Status),
  'onboarding.config': read(closed({}), describedObject<OnboardingConfig>()),
  'onboarding.complete': mutate(closed({}), Status),
  'zivraAccount.signInState': subscribe(closed({}), SignInState),
  'zivraAccount.startEmailSignIn': mutate(closed({ email: text(1, 254) }), SignInState),
  'zivraAccount.verifyCode': mutate(closed({ code: Type.String({ pattern: '^[0-9]{6}$' }) }), SignInState),
  'zivraAccount.cancelSignIn': mutate(closed({}), closed({})),
  'zivraAccount.signOut': mutate(closed({}), closed({})),
};
