/** The message of whatever was thrown. */
export function errorMessage(error: unknown): string {
  if (error instanceof Error) return error.message;
  try {
    return String(error);
  } catch {
    return typeof error; // an object without a text form, such as one without a prototype
  }
}

/** All that a log may tell of an error whose message can quote something private. */
export function errorKind(error: unknown): string {
  return error instanceof Error ? error.name : typeof error;
}
