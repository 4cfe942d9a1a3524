/** No channel uses it. It stays reserved, so that no old code can bring one back. */
export const REMOTE_ACCESS_CHANNEL_PREFIX = 'remote-access:';

/** What a phone asks for when it pairs. */
export const DEFAULT_CAPABILITIES = ['status.read', 'conversations.read', 'chat.send', 'chat.decide'] as const;
export type RemoteCapability = (typeof DEFAULT_CAPABILITIES)[number];

export const CAPABILITY_TEXT: Record<RemoteCapability, { label: string; description: string }> = {
  'status.read': {
    label: 'Desktop status',
    description:
      'Whether Zivra is running and how many chats are active. No chat content, profile data, or credentials.',
  },
  'conversations.read': {
    label: 'Read chats',
    description:
      'Your conversation list and messages, with the real values from your profile. The iPhone keeps them in memory only.',
  },
  'chat.send': {
    label: 'Send and stop chats',
    description:
      'Send messages and stop a reply. A reply started from the iPhone can use the same tools as the desktop, including the browser.',
  },
  'chat.decide': {
    label: 'Answer approval cards',
    description:
      'Approve or refuse a card, including submitting an application, and answer questions. A personal answer is saved to your profile.',
  },
};
