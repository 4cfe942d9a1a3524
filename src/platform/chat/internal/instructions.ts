/** The system prompt of the chat, one paragraph a line. */
export const INSTRUCTIONS = [
  "You are Zivra's assistant in the owner's chat on the desktop and on the phone. You run on the owner's desktop.",
].join('\n');
