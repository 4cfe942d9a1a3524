/*
 * Turns one orchestrator run into an OpenTelemetry trace. Creating the tracer starts the root
 * span; each fill, scan or recover report adds a child span that starts and ends within the call,
 * so it marks when a step was reported, not how long it took. Outcome and status go on the root
 * span, which has to stay open until `end`. The spans carry the full data as JSON, while the log
 * lines give mostly counts. When tracing is off, the caller gets an object with the same methods
 * that records nothing.
 */
import { type Context, context, type Span, SpanStatusCode, type Tracer, trace } from '@opentelemetry/api';
import { errorMessage } from '../../../shared/error-message.ts';
import { createLogger } from './logger.ts';

const log = createLogger('langgraph-tracer');
const TYPE = 'langfuse.observation.type';
const OUTPUT = 'langfuse.observation.output';

export interface RunTracer {
  /** Work run inside it nests under the run. */
  rootContext(): Context;
  recordFill(round: number, results: readonly { ok: boolean }[]): void;
  recordScan(round: number, summary: { unresolved: number; skipped: number; nav: string }): void;
  recordRecover(round: number, summary: Record<'fixed' | 'permanent' | 'stillFailing', readonly unknown[]>): void;
  recordOutcome(summary: { filled: number; needsManual: number; rounds: number }): void;
  end(status: 'ok' | 'error', message?: string): void;
}

/** Shows one run of the form-fill orchestrator as a span with a child for every step. */
export function createLangGraphTracer(enabled: boolean, fillId: string, tracer?: Tracer, input?: unknown): RunTracer {
  if (!enabled) {
    log.debug(`tracing disabled, returning no-op tracer (fill=${fillId})`);
    return NO_TRACER;
  }
  log.info(`langgraph trace started (fill=${fillId})`);
  // Without a registered provider the OpenTelemetry API hands out a tracer whose spans record
  // nothing.
  const spans = tracer ?? trace.getTracer('zivra.langgraph');
  const root = spans.startSpan('langgraph run', {
    attributes: {
      [TYPE]: 'agent',
      'zivra.fill_id': fillId,
      'langfuse.observation.metadata.orchestrator': 'langgraph',
      'langfuse.observation.metadata.model': 'zivra-default',
      ...(input !== undefined && { 'langfuse.observation.input': toJson(input) }),
    },
  });
  // This does not make the context active; the caller runs its work inside it with `context.with`.
  // Steps get it passed explicitly, so they nest under the run whatever context is active.
  const rootContext = trace.setSpan(context.active(), root);
  const startStep = (name: string, output: unknown): Span =>
    spans.startSpan(name, { attributes: { [TYPE]: 'tool', [OUTPUT]: toJson(output) } }, rootContext);

  return {
    rootContext: () => rootContext,
    recordFill(round, results) {
      const ok = results.filter((result) => result.ok).length;
      log.debug(`fill round ${round}: ${ok} of ${results.length} ok`);
      const span = startStep(`fill round ${round}`, results);
      // A round counts as failed when it had results and none was ok: 0 of 3 sets the error, 1 of
      // 3 does not, nor does an empty round.
      if (results.length > 0 && ok === 0) span.setStatus({ code: SpanStatusCode.ERROR });
      span.end();
    },
    recordScan(round, summary) {
      const { unresolved, skipped, nav } = summary;
      log.debug(`scan round ${round}: unresolved=${unresolved} skipped=${skipped} nav=${nav}`);
      startStep(`scan round ${round}`, summary).end();
    },
    recordRecover(round, summary) {
      const { fixed, permanent, stillFailing } = summary;
      log.debug(
        `recover round ${round}: fixed=${fixed.length} permanent=${permanent.length} stillFailing=${stillFailing.length}`,
      );
      startStep(`recover round ${round}`, summary).end();
    },
    recordOutcome(summary) {
      const { filled, needsManual, rounds } = summary;
      log.debug(`outcome: filled=${filled} needsManual=${needsManual} rounds=${rounds}`);
      root.setAttribute(OUTPUT, toJson(summary));
    },
    end(status, message) {
      // An `ok` leaves the span's status unset.
      if (status === 'error') root.setStatus({ code: SpanStatusCode.ERROR, ...(message && { message }) });
      log.info(`langgraph trace ended (fill=${fillId}, status=${status})`);
      if (message) log.debug(message);
      root.end();
    },
  };
}

const NO_TRACER: RunTracer = {
  rootContext: () => context.active(),
  recordFill() {},
  recordScan() {},
  recordRecover() {},
  recordOutcome() {},
  end() {},
};

/**
 * `JSON.stringify` returns undefined for undefined, which becomes an empty text. It throws on
 * cycles and BigInts; then the quoted `String(value)` stands in, so a plain cyclic object is
 * recorded as `"[object Object]"`.
 */
function toJson(value: unknown): string {
  try {
    return JSON.stringify(value) ?? '';
  } catch (error) {
    log.warn('span attr serialize failed, using string form:', errorMessage(error));
    return JSON.stringify(String(value));
  }
}
