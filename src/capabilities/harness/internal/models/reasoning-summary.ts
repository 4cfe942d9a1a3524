const MODES = ['auto', 'concise', 'detailed'] as const;
export type ReasoningSummaryMode = (typeof MODES)[number];

export function reasoningSummaryMode(): ReasoningSummaryMode {
  return MODES.find((mode) => mode === process.env.ZIVRA_REASONING_SUMMARY) ?? 'detailed';
}

/**
 * The provider library always asks for `auto`. Gives the body that asks for another summary, or nothing where the
 * request has none to ask for.
 */
export function withReasoningSummary(payload: unknown, api: string, mode: ReasoningSummaryMode): object | undefined {
  if (api !== 'openai-codex-responses' || mode === 'auto') return undefined;
  if (!isObject(payload) || !isObject(payload.reasoning)) return undefined;
  return { ...payload, reasoning: { ...payload.reasoning, summary: mode } };
}

function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
