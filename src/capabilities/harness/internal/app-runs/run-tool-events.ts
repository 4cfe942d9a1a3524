/*
 * Turns the events of an agent run into two streams for hosts: tool rows and the thinking of the
 * current message. Listeners are wrapped by guarded when they register, and emit sorts an event by
 * its type into one stream or drops it. Text passes through the redactor before a listener gets
 * it, and tool text is also cut to a display limit. Thinking is sent whole each time, so a later
 * event replaces an earlier one.
 */
import { redactedBeginning, redactJsonText } from '../../../../platform/tool-base/index.ts';
import { guarded } from '../../../../shared/guarded.ts';
import { Listeners } from '../../../../shared/listeners.ts';
import { truncated } from '../../../../shared/truncated.ts';
import type { RunEvent } from '../agent-runs/run-events.ts';
import type { AppRunId } from '../ids.ts';

const DISPLAY_LIMIT = 16 * 1024;

export interface RunToolEvent {
  appId: string;
  runId: AppRunId;
  toolCallId: string;
  toolName: string;
  phase: 'start' | 'end';
  isError: boolean;
  /** The arguments, as the user may read them; only at the start. */
  input?: string;
  /** The result, as the user may read it; only at the end. */
  output?: string;
}

export interface RunThinkingEvent {
  appId: string;
  runId: AppRunId;
  /** What the current message has thought so far. */
  text: string;
  complete: boolean;
}

type Redact = (text: string) => string;

/** Shows hosts the tool calls and the thinking of every app run. */
export class RunToolEvents {
  readonly #tools = new Listeners<RunToolEvent>();
  readonly #thinking = new Listeners<RunThinkingEvent>();

  on(listener: (event: RunToolEvent) => void): () => void {
    return this.#tools.listen(guarded(listener));
  }

  onThinking(listener: (event: RunThinkingEvent) => void): () => void {
    return this.#thinking.listen(guarded(listener));
  }

  /**
   * Without a redactor the text goes out as it is, so a caller with private data must pass one.
   */
  emit(appId: string, appRunId: AppRunId, event: RunEvent, redact: Redact = (text) => text): void {
    const run = { appId, runId: appRunId };
    if (event.type === 'message_update' || event.type === 'message_end') {
      const text = thinkingText(event.message);
      // A message without thinking sends nothing, not even a final event with complete set, so a
      // listener can't rely on hearing the end of each message.
      if (text) this.#thinking.emit({ ...run, text: redact(text), complete: event.type === 'message_end' });
    } else if (event.type === 'tool_start') {
      const { toolCallId, toolName, args } = event;
      // JSON.stringify returns undefined for undefined arguments, which becomes an empty input. An
      // empty object still shows as {}.
      const input = displayText(JSON.stringify(args, null, 2) ?? '', redact);
      this.#tools.emit({ ...run, toolCallId, toolName, phase: 'start', isError: false, input });
    } else if (event.type === 'tool_end') {
      const { toolCallId, toolName, isError, result } = event;
      // Images and other parts are left out, and the remaining texts are joined by line breaks.
      const texts = result.content.flatMap((part) => (part.type === 'text' ? [part.text] : []));
      const output = displayText(texts.join('\n'), redact);
      this.#tools.emit({ ...run, toolCallId, toolName, phase: 'end', isError, output });
    }
  }

  clear(): void {
    this.#tools.clear();
    this.#thinking.clear();
  }
}

function thinkingText(message: Extract<RunEvent, { type: 'message_end' }>['message']): string {
  // User messages also arrive here at message_end, and their content may be a plain string without
  // parts.
  if (message.role !== 'assistant') return '';
  return message.content.flatMap((part) => (part.type === 'thinking' ? [part.thinking] : [])).join('\n');
}

function displayText(text: string, redact: Redact): string {
  // Long text should not be redacted whole, so the beginning is tried first. When that gives
  // undefined, the whole text is redacted and cut afterwards, in that order, so that a private
  // value across the limit is still seen complete.
  const beginning = redactedBeginning(text, DISPLAY_LIMIT, redact);
  if (beginning !== undefined) return truncated(beginning, DISPLAY_LIMIT, true);
  return truncated(redactJsonText(text, redact), DISPLAY_LIMIT);
}
