/** The message of whatever was thrown. */
export function errorMessage(error: unknown): string {
  if (error instanceof Error) return error.message;
  try {
    return String(error);
  } catch {
    return typeof error; // an object without a text form, such as one without a prototype
  }
}
