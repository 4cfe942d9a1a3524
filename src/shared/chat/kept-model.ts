import type { ChatModelList } from '../sdk/index.ts';

/**
 * The model with which a chat goes on while it is offered, or the same one of the user's newest account at its provider:
 * whoever signs in again gets a new account in place of the old one.
 */
export function keptModel(ref: string, { connections }: ChatModelList): string | undefined {
  const offered = connections.flatMap(({ models }) => models.map((model) => model.ref));
  if (offered.includes(ref)) return ref;
  return offered.findLast((it) => withoutAccount(it) === withoutAccount(ref));
}

/** Of `ai:<provider>:<n>/<model id>`, the provider and the model. */
function withoutAccount(ref: string): string {
  return ref.replace(/^(ai:[^:/]+):\d+\//, '$1/');
}
