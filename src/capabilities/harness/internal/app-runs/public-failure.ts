/*
 * Maps the kind of a model failure to a fixed sentence, and an error of no known kind to one
 * general sentence, so the text of the error itself is never returned.
 */
import type { ModelFailureKind } from '../../../../shared/models/model-failure.ts';
import { failureKind } from '../models/failure-kind.ts';

const FAILED = 'The workload failed.';

/**
 * The Record type makes the compiler demand a sentence for each kind, also for one added later.
 */
const TEXTS: Record<ModelFailureKind, string> = {
  limit: 'The AI account reached its usage limit. Pick another model or try later.',
  busy: 'The AI service is busy. Try again in a minute.',
  'sign-in': 'The AI account must sign in again on your desktop.',
  'not-allowed': 'The AI account may not use this model. Pick another model, or check your plan with the provider.',
  refusal: 'The AI service refuses something in this chat. Pick another model or start a new chat.',
  connection: 'The connection to the AI service failed. Check your network, then try again.',
  silence: 'The AI service stopped answering. Try again or pick another model.',
};

/** What apps may read of a run's error. A provider's own words never reach them. */
export function publicFailure(error = '', kind = failureKind(error)): string {
  // `kind` is derived from `error` only when the caller leaves it out.
  return kind ? TEXTS[kind] : FAILED;
}
