/** The largest message to the chat, in UTF-8. */
export const MESSAGE_LIMIT_BYTES = 16 * 1024;

/** The largest picture that every provider of models takes, as base64. */
export const PICTURE_LIMIT_LENGTH = 5 * 2 ** 20;
export const PICTURE_LIMIT_BYTES = (PICTURE_LIMIT_LENGTH / 4) * 3;

/** The most that one call reads from a file of the virtual disk, or writes into it. */
export const FILE_CALL_LIMIT_BYTES = 64 * 1024;
/** The same as base64. */
export const FILE_CALL_LIMIT_LENGTH = 4 * Math.ceil(FILE_CALL_LIMIT_BYTES / 3);
