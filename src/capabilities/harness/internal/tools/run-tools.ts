import type { ModelTool, ToolContext, ToolResult } from '../../../../platform/tool-base/index.ts';
import { errorMessage } from '../../../../shared/error-message.ts';
import { PII_TOKENS } from '../../../../shared/pii-token.ts';
import { truncated } from '../../../../shared/truncated.ts';
import type { ContentRedactor } from '../privacy/content-redactor.ts';
import { charactersPerToken } from '../toolkit/text-density.ts';
import type { WorkloadProfile } from '../workload-profile.ts';
import { copyTool } from './copy-tool.ts';
import { KnownValues } from './known-values.ts';
import { sendingSummary, sendsPrivateValues, withWrittenAddress } from './sent-values.ts';
import { ShownLinks } from './shown-links.ts';

/** The beginning of an answer tells whether the tool has done its work. */
const MIN_TOKENS = 1000;

/** What they write stays. Forms have placeholders of their own. */
const WRITES_TEXT = /^(?:fs_write|database_put|clipboard_writeText|browser_cdp)$/;

/** Tools of whose answers only the beginning is left where there is no more room, however long a page or a document is. */
export function limitResults(tools: readonly ModelTool[], room: { tokens: number }): ModelTool[] {
  return tools.map((tool) =>
    copyTool(tool, {
      async execute(...call) {
        const result = await tool.execute(...call);
        const content = result.content.map((part) => {
          if (part.type !== 'text') return part;
          const perToken = charactersPerToken(part.text);
          const text = truncated(part.text, Math.floor(Math.max(room.tokens, MIN_TOKENS) * perToken));
          room.tokens = Math.max(0, room.tokens - text.length / perToken);
          return { ...part, text };
        });
        return { ...result, content };
      },
    }),
  );
}

/** Tools that run with the user's real values, while the model sees placeholders on both ends. */
export function bindTools(
  tools: readonly ModelTool[],
  { piiPolicy }: Pick<WorkloadProfile, 'piiPolicy'>,
  redactor: ContentRedactor,
): ModelTool[] {
  if (piiPolicy === 'raw') return [...tools];
  const links = new ShownLinks();
  return tools.map((tool) =>
    copyTool(tool, {
      async execute(toolCallId, params, _onUpdate, toolContext, ...rest) {
        const known = toolContext.knownValues instanceof KnownValues ? toolContext.knownValues : undefined;
        try {
          const args = withWrittenAddress(params, toolContext);
          const isAllowed = known?.allowedIn(tool.name, args);
          const values = await redactor.restoreValue(tool.restoreArguments?.(args) ?? args, isAllowed);
          if (!isAllowed) requireValues(tool.name, values);
          const restored = links.spelledAsShown(values, args);
          const sends = await sendsPrivateValues(tool.name, args, redactor, toolContext);
          const context = sends ? askingContext(toolContext, tool.name, params) : toolContext;
          // Progress is reported synchronously and cannot wait for its redaction, so none is sent.
          const result = await tool.execute(toolCallId, restored, () => {}, context, ...rest);
          const redacted = await redactor.value(result);
          links.note(textOf(result));
          known?.note(textOf(result), textOf(redacted));
          return redacted;
        } catch (error) {
          const [, { abortSignal }] = rest;
          if (abortSignal?.aborted && error === abortSignal.reason) throw error; // the toolkit's own, which cannot be copied
          throw await redactedError(error, redactor);
        }
      },
    }),
  );
}

/** Otherwise a letter would be saved, or a message typed, that has a placeholder where a detail is missing. */
function requireValues(toolName: string, args: unknown): void {
  if (!WRITES_TEXT.test(toolName)) return;
  const missing = new Set(JSON.stringify(args)?.match(PII_TOKENS));
  if (missing.size === 0) return;
  throw new Error(`There is no value for ${[...missing].join(', ')}. Ask the user for it, or leave it out.`);
}

function textOf({ content }: ToolResult): string {
  return content.map((part) => (part.type === 'text' ? part.text : '')).join('\n');
}

/**
 * Has the entries that the call reaches ask the user first. The request shows the call as the model wrote it, where each
 * private value is a placeholder; the real ones need not be found again in an address.
 */
function askingContext(toolContext: ToolContext, name: string, args: unknown): ToolContext {
  const { interactions } = toolContext;
  if (!interactions) return { ...toolContext, asksFirst: true };
  const approve: typeof interactions.approve = (request, signal) =>
    interactions.approve({ ...request, name, args, summary: sendingSummary(name) }, signal);
  return { ...toolContext, asksFirst: true, interactions: { ...interactions, approve } };
}

async function redactedError(error: unknown, redactor: ContentRedactor): Promise<Error> {
  const redacted = await redactor.value(error);
  return redacted instanceof Error ? redacted : new Error(await redactor.text(errorMessage(error)));
}
