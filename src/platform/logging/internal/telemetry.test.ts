/*
 * Runs tracing and remote logging against a local HTTP server that plays the receiver, and checks
 * what arrives and what the log shows. The first case goes the whole way: set the environment,
 * start both, record a run and a log line, shut both down, look at the requests. The table of
 * further cases covers setups in which neither may become active. Environment and file writer are
 * shared by the process, so the helpers register their undoing with the test.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { context, trace } from '@opentelemetry/api';
import { createLangGraphTracer } from './langgraph-tracer.ts';
import { createLogger } from './logger.ts';
import { initRemoteLogging, isRemoteLoggingActive, shutdownRemoteLogging } from './remote-logs.ts';
import { setFileWriter } from './sink.ts';
import { initTelemetry, isTracingEnabled, shutdownTelemetry } from './telemetry.ts';

/**
 * The two endpoints are left out, so this alone is the setup without receivers. Its names also
 * tell `setEnvironment` what to clear.
 */
const VARIABLES = {
  ZIVRA_TRACE: '0', // any text switches it on
  LANGFUSE_PUBLIC_KEY: 'public',
  LANGFUSE_SECRET_KEY: 'secret',
  ZIVRA_LOG_OTLP: '0',
};

test('traces and log records reach their receiver, and its keys stay out of the log', async (t) => {
  const { origin, requests } = await startReceiver(t);
  setEnvironment(t, {
    ...VARIABLES,
    ZIVRA_TRACE_ENDPOINT: `${origin.replace('//', '//user:password@')}/v1/traces?token=hidden`,
    ZIVRA_LOG_OTLP_ENDPOINT: `${origin}/v1/logs`,
  });
  const lines = recordLines(t);

  await initTelemetry({ isPackaged: false });
  await initRemoteLogging({ isPackaged: false });
  const run = createLangGraphTracer(true, 'fill-1', undefined, { fields: 2 });
  context.with(run.rootContext(), () => trace.getTracer('other').startSpan('inside the run').end());
  run.recordFill(1, [{ ok: false }]);
  run.end('ok');
  createLogger('jobs').warn('job', 7, 'ended');
  // Both exporters send in batches; the shutdown flushes them, so the requests are in before the
  // checks.
  await Promise.all([shutdownTelemetry(), shutdownRemoteLogging()]);

  // The query is still part of the path, as it is stripped for the log alone.
  const traces = requests.find((request) => request.path?.startsWith('/v1/traces'));
  assert.equal(traces?.method, 'POST');
  assert.equal(traces.headers['content-type'], 'application/x-protobuf');
  assert.equal(traces.headers.authorization, `Basic ${btoa('public:secret')}`);
  assert.equal(traces.headers['x-langfuse-ingestion-version'], '4');
  // Protobuf stores texts as plain UTF-8, so they can be found in the body without decoding.
  for (const part of ['service.name', 'zivra', 'langgraph run', 'inside the run', 'fill round 1', '{"fields":2}']) {
    assert.ok(traces.body.includes(part), part);
  }

  const logs = requests.find((request) => request.path === '/v1/logs');
  assert.equal(logs?.method, 'POST');
  assert.equal(logs.headers['content-type'], 'application/x-protobuf');
  for (const part of ['service.name', 'zivra', 'job 7 ended', 'warn', 'jobs'])
    assert.ok(logs.body.includes(part), part);

  // The closing quote ends the JSON message, so a query left on the address would fail this.
  assert.ok(lines.some((line) => line.includes(`tracing enabled → ${origin}/v1/traces"`)));
  assert.doesNotMatch(lines.join('\n'), /secret|password|hidden/);
  assert.deepEqual([isTracingEnabled(), isRemoteLoggingActive()], [false, false]);
});

/**
 * `warnings` counts log records. Remote logging reports its own trouble to standard error, so two
 * failing setups give one. The broken address has credentials but no host, which `new URL`
 * rejects.
 */
const offCases: { name: string; isPackaged: boolean; variables: Record<string, string>; warnings: number }[] = [
  { name: 'a packaged build', isPackaged: true, variables: VARIABLES, warnings: 0 },
  { name: 'a build without the switches', isPackaged: false, variables: {}, warnings: 0 },
  { name: 'a build without the receivers', isPackaged: false, variables: VARIABLES, warnings: 1 },
  {
    name: 'a build with a broken address',
    isPackaged: false,
    variables: { ...VARIABLES, ZIVRA_TRACE_ENDPOINT: 'http://:hidden@', ZIVRA_LOG_OTLP_ENDPOINT: 'http://:hidden@' },
    warnings: 1,
  },
];

for (const { name, isPackaged, variables, warnings } of offCases) {
  test(`${name} sends nothing`, async (t) => {
    setEnvironment(t, variables);
    const lines = recordLines(t);
    await initTelemetry({ isPackaged });
    await initRemoteLogging({ isPackaged });
    assert.deepEqual([isTracingEnabled(), isRemoteLoggingActive()], [false, false]);
    assert.equal(lines.filter((line) => line.includes('"warn"')).length, warnings);
    assert.doesNotMatch(lines.join('\n'), /hidden/);
  });
}

async function startReceiver(t: TestContext) {
  const requests: { method?: string; path?: string; headers: IncomingHttpHeaders; body: Buffer }[] = [];
  const server = createServer(async (request, response) => {
    const { method, url: path, headers } = request;
    // The request is listed before the answer goes out, so a finished export is in the list.
    requests.push({ method, path, headers, body: await buffer(request) });
    response.end();
  }).listen(0, '127.0.0.1');
  t.after(() => {
    server.close();
    // Kept-alive connections would otherwise hold the server open.
    server.closeAllConnections();
  });
  await once(server, 'listening');
  return { origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, requests };
}

function setEnvironment(t: TestContext, variables: Record<string, string>): void {
  const before = { ...process.env };
  // Settings in the developer's own shell would otherwise change the cases.
  for (const name of [...Object.keys(VARIABLES), 'ZIVRA_TRACE_ENDPOINT', 'ZIVRA_LOG_OTLP_ENDPOINT']) {
    delete process.env[name];
  }
  Object.assign(process.env, variables);
  t.after(() => {
    process.env = before;
  });
}

function recordLines(t: TestContext): string[] {
  const lines: string[] = [];
  setFileWriter((line) => lines.push(line));
  t.after(() => setFileWriter(null));
  return lines;
}
