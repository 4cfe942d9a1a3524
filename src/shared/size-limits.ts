/** The largest message to the chat, in UTF-8. */
export const MESSAGE_LIMIT_BYTES = 16 * 1024;

/** The most that one call reads from a file of the virtual disk, or writes into it. */
export const FILE_CALL_LIMIT_BYTES = 64 * 1024;
/** The same as base64. */
export const FILE_CALL_LIMIT_LENGTH = 4 * Math.ceil(FILE_CALL_LIMIT_BYTES / 3);
