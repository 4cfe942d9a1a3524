import type { AppDefinition } from '../../../shared/sdk/index.ts';
import { CHAT_ACCESS_APP, CHAT_APP_ID } from './access-app.ts';
import { INSTRUCTIONS } from './instructions.ts';
import { CHAT_TOOL_NAMES } from './tool-phrases.ts';

export const CHAT_PROFILE = 'chat';

/** Sessions record it: every change of the definition, its instructions included, takes a new one. */
export const CHAT_REVISION = 'chat-31';

export const CHAT_DEFINITION: AppDefinition = {
  formatVersion: 1,
  id: CHAT_APP_ID,
  name: CHAT_ACCESS_APP.name,
  actions: [...CHAT_ACCESS_APP.actions],
  profiles: [
    {
      name: CHAT_PROFILE,
      instructions: INSTRUCTIONS,
      tools: CHAT_TOOL_NAMES.filter((name) => !name.startsWith('profile_')),
      thinkingLevel: 'low',
      piiPolicy: 'redact',
    },
  ],
  collections: [],
};
