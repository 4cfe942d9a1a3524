import type { Static, TSchema } from 'typebox';
import {
  type AcquiredRun,
  CapabilityHarnessTool,
  type RunPrivacy,
  type ToolContext,
  type ToolResult,
  toolText,
} from '../../../platform/tool-base/index.ts';
import type { AppControlRun } from './app-control-run.ts';

interface ToolDefinition<Parameters extends TSchema> {
  name: string;
  label: string;
  parameters: Parameters;
  /** Gives what the model reads, as a JSON value. */
  act(params: Static<Parameters>, run: AppControlRun, signal: AbortSignal, toolCallId: string): unknown;
}

export class AppControlTool<Parameters extends TSchema> extends CapabilityHarnessTool<
  AppControlRun,
  Static<Parameters>
> {
  readonly name: string;
  readonly label: string;
  readonly description: string;
  readonly parameters: Parameters;
  readonly privacy = { scrubResult: true, maskImages: false };
  readonly #act: ToolDefinition<Parameters>['act'];

  constructor({ name, label, parameters, act }: ToolDefinition<Parameters>) {
    super();
    this.name = name;
    this.label = label;
    this.description = label;
    this.parameters = parameters;
    this.#act = act;
  }

  acquire({ appControl, appControlPrivacy }: ToolContext): AcquiredRun<AppControlRun> {
    if (!appControl || !appControlPrivacy) throw new Error('This run has no app context');
    const run = appControl as AppControlRun;
    return { run, privacy: appControlPrivacy as RunPrivacy, signal: run.signal };
  }

  async run(
    params: Static<Parameters>,
    run: AppControlRun,
    signal: AbortSignal,
    toolCallId: string,
  ): Promise<ToolResult> {
    return toolText((await this.#act(params, run, signal, toolCallId)) ?? null);
  }
}
