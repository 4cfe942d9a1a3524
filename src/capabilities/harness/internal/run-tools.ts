import type { ModelTool } from '../../../platform/tool-base/index.ts';
import { errorMessage } from '../../../shared/error-message.ts';
import type { ContentRedactor } from './content-redactor.ts';
import { copyTool } from './copy-tool.ts';
import type { WorkloadProfile } from './workload-profile.ts';

/** Tools that run with the user's real values, while the model sees placeholders on both ends. */
export function bindTools(
  tools: readonly ModelTool[],
  { piiPolicy }: Pick<WorkloadProfile, 'piiPolicy'>,
  redactor: ContentRedactor,
): ModelTool[] {
  if (piiPolicy === 'raw') return [...tools];
  return tools.map((tool) =>
    copyTool(tool, {
      async execute(toolCallId, params, _onUpdate, ...rest) {
        try {
          const restored = await redactor.restoreValue(params);
          // Progress is reported synchronously and cannot wait for its redaction, so none is sent.
          return await redactor.value(await tool.execute(toolCallId, restored, () => {}, ...rest));
        } catch (error) {
          const [, , { abortSignal }] = rest;
          if (abortSignal?.aborted && error === abortSignal.reason) throw error; // the toolkit's own, which cannot be copied
          throw await redactedError(error, redactor);
        }
      },
    }),
  );
}

async function redactedError(error: unknown, redactor: ContentRedactor): Promise<Error> {
  const redacted = await redactor.value(error);
  return redacted instanceof Error ? redacted : new Error(await redactor.text(errorMessage(error)));
}
