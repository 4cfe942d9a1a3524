/** The answer to a command that asked for its text, where the engine did not write it. */
export function answerText(result: unknown): { text: Uint8Array[] } {
  return { text: [new TextEncoder().encode(JSON.stringify({ result }))] };
}
