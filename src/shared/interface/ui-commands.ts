/** The only settings that an agent may change. */
export const CHANGEABLE_SETTINGS = ['theme', 'keep_awake'] as const;

export const THEMES = ['light', 'dark', 'system'] as const;
export type Theme = (typeof THEMES)[number];

/** The route of the chat screen. */
export const CHAT_PATH = '/chat';

/** The values of the command `go_to_app` that show the chat screen. The second is its old name. */
export const CHAT_APPS = ['chat', 'phone-chat'] as const;

/** Throws with the text for the agent unless it may give the setting this value. */
export function checkUiSetting(key: unknown, value: unknown): void {
  if (!CHANGEABLE_SETTINGS.some((it) => it === key)) throw new Error(`Zivra cannot change '${key}'`);
  if (key === 'theme' && !THEMES.some((it) => it === value)) {
    throw new Error(`The theme is one of: ${THEMES.join(', ')}`);
  }
  if (key === 'keep_awake' && typeof value !== 'boolean') throw new Error('Keep awake is true or false');
}
