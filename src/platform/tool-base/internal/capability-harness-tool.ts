import type { TSchema } from 'typebox';
import { createLogger } from '../../logging/index.ts';
import { markMasked } from './masked-images.ts';
import type { ImagePart, ModelTool, TextPart, ToolResult } from './model-tool.ts';
import { auditToolResult } from './redaction-audit.ts';
import type { RunPrivacy } from './run-privacy.ts';
import type { ToolContext } from './run-resource.ts';

/** What has to be kept from the model in the results of a tool. */
export interface ToolPrivacy {
  /** The texts and the details. */
  scrubResult: boolean;
  /** Images are replaced by masked ones. */
  maskImages: boolean;
  /** An image that cannot be masked is left out. Otherwise the call fails. */
  optionalImages?: boolean;
}

export interface AcquiredRun<Run> {
  run: Run;
  privacy: RunPrivacy;
  signal: AbortSignal;
}

const log = createLogger('tool-privacy');

/**
 * The base of all tools that touch private data: they run with real values, and their results are cleaned before
 * anybody else sees them.
 */
export abstract class CapabilityHarnessTool<Run, Params = unknown> implements ModelTool {
  abstract readonly name: string;
  abstract readonly label: string;
  abstract readonly description: string;
  abstract readonly parameters: TSchema;
  abstract readonly privacy: ToolPrivacy;

  /** Throws where the run's resources did not bring what the tool needs. */
  abstract acquire(toolContext: ToolContext): AcquiredRun<Run>;
  abstract run(params: Params, run: Run, signal: AbortSignal, toolCallId: string): Promise<ToolResult>;

  async execute(
    toolCallId: string,
    params: Params,
    _onUpdate: unknown,
    toolContext: ToolContext,
    _invocation: unknown,
    context: { readonly abortSignal: AbortSignal | undefined },
  ): Promise<ToolResult> {
    const { run, privacy, signal } = this.acquire(toolContext);
    const result = await this.run(params, run, context.abortSignal ?? signal, toolCallId);
    const clean = await cleanResult(result, this.privacy, privacy);
    auditToolResult(this.name, result, clean);
    return clean;
  }
}

async function cleanResult(result: ToolResult, flags: ToolPrivacy, privacy: RunPrivacy): Promise<ToolResult> {
  const parts = await Promise.all(result.content.map((part) => cleanPart(part, flags, privacy)));
  const clean = { ...result, content: parts.filter((part) => part !== undefined) };
  if (flags.scrubResult && 'details' in result) clean.details = privacy.scrubDetails(result.details);
  return clean;
}

async function cleanPart(
  part: TextPart | ImagePart,
  flags: ToolPrivacy,
  privacy: RunPrivacy,
): Promise<TextPart | ImagePart | undefined> {
  if (part.type === 'text') return flags.scrubResult ? { ...part, text: privacy.redactText(part.text) } : part;
  if (!flags.maskImages) return part;
  try {
    return markMasked({ ...part, data: await privacy.maskImage(part.data) });
  } catch (error) {
    if (!flags.optionalImages) throw error;
    log.warn('Optional screenshot masking failed; returning scan text only');
    return undefined;
  }
}
