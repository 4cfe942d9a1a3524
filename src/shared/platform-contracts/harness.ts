import Type, { type Static } from 'typebox';
import { THINKING_LEVELS } from '../models/thinking-levels.ts';
import { mutate, read } from '../sdk/contract.ts';
import { closed, IdText, oneOf } from '../sdk/schemas.ts';

/** How much each agent thinks when it starts. */
export const ThinkingSnapshot = closed({
  enabled: Type.Literal(true),
  piVersion: Type.String(),
  profiles: Type.Array(
    closed({
      id: Type.String(),
      appId: Type.String(),
      name: Type.String(),
      // An app's own profile may name a level that the user cannot choose.
      selectedThinkingLevel: oneOf(...THINKING_LEVELS, 'minimal', 'xhigh'),
      piiPolicy: oneOf('redact', 'raw'),
    }),
  ),
});
export type ThinkingSnapshot = Static<typeof ThinkingSnapshot>;

export const thinkingContracts = {
  'harness.thinking': read(closed({}), ThinkingSnapshot),
  'harness.setThinking': mutate(closed({ profileId: IdText, level: IdText }), ThinkingSnapshot),
};
