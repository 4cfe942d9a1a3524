/** An AI connection and one of its models. Its text form is `<connection>/<model id>`. */
export interface ModelRef {
  connection: string;
  modelId: string;
}

export function formatModelRef(ref: ModelRef): string {
  return `${ref.connection}/${ref.modelId}`;
}

/** Splits at the first slash: ids of routing providers hold slashes, ids of connections do not. */
export function parseModelRef(value: string): ModelRef | undefined {
  const text = value.trim();
  const slash = text.indexOf('/');
  if (slash < 1 || slash === text.length - 1) return undefined;
  return { connection: text.slice(0, slash), modelId: text.slice(slash + 1) };
}
