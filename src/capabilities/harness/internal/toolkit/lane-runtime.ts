import type { AgentHarness, AgentLane } from '@earendil-works/pi-agent-core';
import { createLogger } from '../../../../platform/logging/index.ts';
import { errorMessage } from '../../../../shared/error-message.ts';
import type { ModelFailureKind } from '../../../../shared/models/model-failure.ts';
import type { ContentRedactor } from '../privacy/content-redactor.ts';
import { cutOffText, isFinished } from './lane-turn.ts';
import type { EntryQuery, LaneResult, ToolkitContext, ToolkitEntry, ToolkitMessage } from './toolkit.ts';
import { messageFor, type PromptInput } from './user-message.ts';

interface LaneRuntimeDeps {
  lane: AgentLane;
  harness: Pick<AgentHarness, 'close'>;
  context: ToolkitContext;
  redactor: Pick<ContentRedactor, 'message'>;
  /** Told before these messages begin an operation, which keeps the settings that it finds. */
  expect(messages: readonly ToolkitMessage[]): Promise<void>;
  modelFailure(): ModelFailureKind | undefined;
  /** Lets go of the toolkit session. */
  release(): Promise<void>;
}

/** A tool may take no notice of the abort. */
const ABORT_LIMIT_MS = 5_000;
/** The toolkit asks a model up to four times for an answer. */
const MAX_ATTEMPTS = 4;
const MAX_CUT_OFF_TEXT = 30_000;
const CUT_OFF = 'You were cut off here. Go on with what was asked only if the owner asks for it again.';

const log = createLogger('pi-session-runtime');

/** One run in the toolkit, and the only writer of messages into its lane. */
export class PiHarnessSessionRuntime {
  readonly #deps: LaneRuntimeDeps;
  #isAborted = false;
  #closing: Promise<void> | undefined;

  constructor(deps: LaneRuntimeDeps) {
    this.#deps = deps;
  }

  /** Why the newest request to the model failed, if it did. */
  get modelFailure(): ModelFailureKind | undefined {
    return this.#deps.modelFailure();
  }

  async prompt(message: PromptInput): Promise<LaneResult> {
    const { lane, context, expect } = this.#deps;
    this.#isAborted = false;
    const messages = await this.#redact(message);
    if (messages.length === 0) throw new Error('Prompt execution requires a message');
    messages.unshift(...(await this.#cutOffNote()));
    await expect(messages);
    if (this.#isAborted) throw new Error('The run was cancelled before its message was sent');
    return lane.prompt(messages, context);
  }

  /** The toolkit resumes only what is still open, so a new message always begins an operation of its own. */
  async resumeWith(message?: PromptInput): Promise<LaneResult> {
    const { lane, context } = this.#deps;
    return message === undefined ? lane.resume(context) : this.prompt(message);
  }

  async enqueue(kind: 'steer' | 'followUp', text: string): Promise<LaneResult<{ entryId: string }>> {
    const { lane, context } = this.#deps;
    const [message] = text ? await this.#redact(text) : [];
    if (!message) throw new Error('A queued message requires text');
    return lane[kind](message, undefined, context);
  }

  /** Ends what runs. Where it does not end in time, the whole harness closes, and the prompt fails. */
  async abort(): Promise<LaneResult<unknown>> {
    const { lane, harness, context } = this.#deps;
    this.#isAborted = true;
    let isForced = false;
    const limit = setTimeout(() => {
      isForced = true;
      log.warn(`lane did not end within ${ABORT_LIMIT_MS}ms of its abort; closing its harness`);
      harness.close(context).catch((error) => log.error('failed to close the harness:', errorMessage(error)));
    }, ABORT_LIMIT_MS);
    try {
      return await lane.abort(context);
    } catch (error) {
      if (isForced && error instanceof Error) return { ok: false, error };
      throw error;
    } finally {
      clearTimeout(limit);
    }
  }

  async cancelQueued(entryId: string): Promise<LaneResult<{ kind: string }>> {
    const { lane, context } = this.#deps;
    return lane.cancelQueued(entryId, context);
  }

  async findEntries(query: EntryQuery): Promise<ToolkitEntry[]> {
    const { lane, context } = this.#deps;
    return lane.findEntries(query, context);
  }

  async waitForIdle(): Promise<void> {
    const { lane, context } = this.#deps;
    await lane.waitForIdle(context);
  }

  close(): Promise<void> {
    this.#closing ??= this.#close();
    return this.#closing;
  }

  async #close(): Promise<void> {
    const { harness, context, release } = this.#deps;
    try {
      await this.abort();
      await this.waitForIdle();
    } catch (error) {
      log.warn('failed to quiesce the lane before close:', errorMessage(error));
    }
    try {
      await harness.close(context);
    } finally {
      await release();
    }
  }

  /**
   * The toolkit leaves answers that broke off out of the history. But the user may write about them, and the model would
   * take up what the user has stopped.
   */
  async #cutOffNote(): Promise<ToolkitMessage[]> {
    const newest = await this.findEntries({ type: 'message', limit: MAX_ATTEMPTS });
    if (isFinished(newest)) return [];
    const end = cutOffText(newest).slice(-MAX_CUT_OFF_TEXT); // from where the model may have to go on
    return this.#redact(end ? `${CUT_OFF} The owner has read this of your answer:\n\n${end}` : CUT_OFF);
  }

  async #redact(input: PromptInput): Promise<ToolkitMessage[]> {
    const messages = typeof input === 'string' ? [messageFor(input)] : [input].flat();
    return Promise.all(messages.map((message) => this.#deps.redactor.message(message)));
  }
}
