/** Instructions name tools, and a tool must keep its name when the user is called like a word in it. */
export function redactedPrompt(prompt: string, toolNames: readonly string[], redact: (text: string) => string): string {
  const endangered = toolNames.filter((name) => redact(name) !== name);
  if (endangered.length === 0) return redact(prompt);
  const names = new RegExp(`(?<!\\w)(${endangered.map(RegExp.escape).join('|')})(?!\\w)`);
  const pieces = prompt.split(names); // every second one is a name
  return pieces.map((piece, index) => (index % 2 === 0 ? redact(piece) : piece)).join('');
}
