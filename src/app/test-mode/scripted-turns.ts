import type { AssistantMessage, Context, ToolCall } from '@earendil-works/pi-ai';

/** What a scripted turn answers: its next tool call, or its final reply. */
export type StepAnswer = Pick<AssistantMessage, 'stopReason' | 'content'>;

export interface ToolRequest {
  name: string;
  args?: object;
  /** What the model says to itself before. */
  thinking?: string;
  /** What it says to the user before. */
  text?: string;
}

export interface Result {
  isError: boolean;
  text: string;
  /** The text as JSON. Where it is none, the model call fails. */
  // biome-ignore lint/suspicious/noExplicitAny: each script knows its tools
  readonly json: any;
}

/** Asks for one tool after the other, is given each result, and returns the final reply. */
export type Script = Generator<ToolRequest, string, Result>;

export interface ScriptedTurn {
  /** The ids of the turn's tool calls are this and their number. */
  prefix: string;
  /** The reply once a call has failed. Without it the script hears of failures itself. */
  refusal?: (failure: Result) => string;
  script(): Script;
}

/**
 * A model call is given the whole conversation and nothing else, so the script is played again from its start, with the
 * results that the turn has so far.
 */
export function playTurn({ prefix, refusal, script }: ScriptedTurn, context: Context): StepAnswer {
  const results = resultsOfTurn(context);
  const last = results.at(-1);
  if (refusal && last?.isError) return reply(refusal(last));
  const run = script();
  let step = run.next();
  for (const result of results) {
    if (step.done) break;
    step = run.next(result);
  }
  if (step.done) return reply(step.value);
  const { name, args = {}, thinking, text } = step.value;
  const content: StepAnswer['content'] = [];
  if (thinking) content.push({ type: 'thinking', thinking });
  if (text) content.push({ type: 'text', text });
  content.push({ type: 'toolCall', id: `${prefix}-${results.length}`, name, arguments: args } as ToolCall);
  return { stopReason: 'toolUse', content };
}

const reply = (text: string): StepAnswer => ({ stopReason: 'stop', content: [{ type: 'text', text }] });

/** The results since the user's last message, in order. */
function resultsOfTurn({ messages }: Context): Result[] {
  const turn = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1);
  return turn
    .filter((message) => message.role === 'toolResult')
    .map(({ isError, content }) => {
      const text = content.map((part) => (part.type === 'text' ? part.text : '')).join('');
      return {
        isError,
        text,
        get json() {
          return JSON.parse(text);
        },
      };
    });
}
