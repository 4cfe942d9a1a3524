/*
 * Builds the chat's two report tools with one factory. A call has to come from the chat, must not
 * be cancelled, and has to pass the tool's schema and then its own check of the content. What
 * passes is returned as JSON, and nothing is kept here between calls.
 */
import type { TSchema } from 'typebox';
import type { HostTool } from '../../capabilities/harness/index.ts';
import { CHAT_APP_ID } from '../../platform/chat/index.ts';
import { type ChatCitations, chatCitationsSchema } from '../../shared/chat/citations.ts';
import { type ChatPlan, chatPlanSchema } from '../../shared/chat/plan.ts';
import { sourceUrl } from '../../shared/chat/search.ts';
import { matchesSchema } from '../../shared/sdk/index.ts';
import { assertChat } from './chat-only.ts';
import { jsonResult } from './json-result.ts';

/**
 * Tools that act on nothing: the chat's recorded calls are where the interface reads the agent's plan and the sources
 * of its answers from.
 */
export const reportTools: HostTool[] = [
  reportTool<ChatPlan>({
    name: 'update_plan',
    label: 'Update plan',
    description:
      'Record the current plan for this Chat. Report completed, in_progress and pending steps. Replace the whole plan when it changes. Mark a step completed only after its work is done. This records a plan; it does not execute steps.',
    parameters: chatPlanSchema,
    // A step of ' \n' trims to '' and so refuses the whole plan, not just that step.
    isSound: ({ plan }) => plan.every(({ step }) => hasText(step)),
    refusal: 'Enter a bounded plan with a title and state for each step.',
  }),
  reportTool<ChatCitations>({
    name: 'cite_sources',
    label: 'Record answer sources',
    description:
      'Report sources used in the next answer. Replace the whole citations list. Each entry needs an exact visible answer phrase, observed sourceUrl and exact page quote from a complete single-page browser_inspect, browser_extract or browser_workflow read in this turn. Use text fields, not attributes or search snippets. This records your attribution; it does not certify accuracy or open a page. An empty list clears the report.',
    parameters: chatCitationsSchema,
    // `every` holds for an empty list, which is how a report is cleared. One address for which
    // `sourceUrl` gives null refuses all the citations.
    isSound: ({ citations }) =>
      citations.every((it) => hasText(it.answer) && hasText(it.quote) && sourceUrl(it.sourceUrl) !== null),
    refusal: 'Enter bounded answer phrases, page quotes and safe source URLs.',
  }),
];

/**
 * Defined after the tools that use it, which works because `isSound` runs only in a call, not
 * while the module loads.
 */
const hasText = (value: string) => value.trim() !== '';

interface Report<T> {
  name: string;
  label: string;
  description: string;
  parameters: TSchema;
  /**
   * Gets only what has matched `parameters`, so it may read the fields without checking their
   * types.
   */
  isSound(report: T): boolean;
  refusal: string;
}

/**
 * `isSound` and `refusal` are taken out here, so they don't become fields of the tool. Nothing
 * ties `T` to the schema, so the two have to be changed together.
 */
function reportTool<T>({ isSound, refusal, ...tool }: Report<T>): HostTool {
  return {
    appId: CHAT_APP_ID,
    actions: [],
    tool: {
      ...tool,
      async execute(_toolCallId, args, _onUpdate, { appId }, _invocation, { abortSignal }) {
        assertChat(appId);
        abortSignal?.throwIfAborted();
        // The schema goes first, as `isSound` would fail on a missing list with a TypeError
        // instead of the refusal.
        if (!matchesSchema(tool.parameters, args) || !isSound(args as T)) throw new Error(refusal);
        return jsonResult(args);
      },
    },
  };
}
