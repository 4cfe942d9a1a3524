import type { AssistantMessageEvent, SimpleStreamOptions } from '@earendil-works/pi-ai';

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

const REFUSAL = /reasoning\.summary|reasoning summaries/;

type Send = (options: SimpleStreamOptions) => AsyncIterable<AssistantMessageEvent>;

/**
 * OpenAI gives summaries of its models' thoughts only to organisations that it has verified, which few private users are,
 * and refuses the whole request of the others. It is then sent again without.
 */
export class ReasoningSummaries {
  #areRefused = false;

  async *send(options: SimpleStreamOptions, send: Send): AsyncGenerator<AssistantMessageEvent> {
    if (!this.#areRefused) {
      for await (const event of send(options)) {
        this.#areRefused = event.type === 'error' && REFUSAL.test(event.error.errorMessage ?? '');
        if (this.#areRefused) break;
        yield event;
      }
      if (!this.#areRefused) return;
    }
    yield* send({
      ...options,
      async onPayload(payload, model) {
        return withoutSummary((await options.onPayload?.(payload, model)) ?? payload);
      },
    });
  }
}

function withoutSummary(payload: unknown): unknown {
  if (!isObject(payload) || !isObject(payload.reasoning)) return payload;
  const { summary: _, ...reasoning } = payload.reasoning;
  return { ...payload, reasoning };
}

function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
