/*
 * Gives each sign-in error code the sentence that the user reads.
 */
import type { ZivraSignInState } from '../../src/shared/platform-contracts/zivra-account.ts';

export type SignInError = NonNullable<ZivraSignInState['error']>;

/**
 * Record demands a text for every code, so a new one in the contract fails the type check until it
 * has its sentence here.
 */
export const SIGN_IN_ERROR_TEXTS: Record<SignInError, string> = {
  invalid_email: 'That email does not look right.',
  send_failed: 'We could not send the code. Check your connection and try again.',
  invalid_code: 'That code is not right or has expired. Try again or send a new one.',
  callback_failed: 'Sign-in did not finish. Try again.',
  exchange_failed: 'Sign-in did not finish. Try again.',
  timeout: 'The sign-in link expired. Start again.',
};
