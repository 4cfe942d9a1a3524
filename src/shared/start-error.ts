/** The program cannot start. The message is for the user: what is wrong, and what to do about it. */
export class StartError extends Error {
  override name = 'StartError';
}
