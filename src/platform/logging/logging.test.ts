/*
 * Checks the logging entry point from outside: each case starts a process with a short script and
 * judges it by its output or its exit code. `run` parses standard output, which is a pipe and so
 * carries one JSON object per line, into records. The terminal case reads the output raw, and the
 * case of the vanished reader looks at the exit alone. Text in the scripts is parsed twice, so
 * `\\n` in a template is a newline escape for the child.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';

// The levels are read when the module loads, and the crash handlers belong to the whole process.
// So each case runs in a process of its own.

test('a scope logs from its own level, and errors come without what libraries hang on them', async () => {
  // `db` has its own threshold and drops info; `chat` falls back to debug and drops trace.
  const { records } = await run(
    `import { createLogger, setFileWriter } from ${INDEX};
     const lines = [];
     setFileWriter((line) => lines.push(line));
     createLogger('db').info('dropped');
     createLogger('db').error('kept');
     createLogger('chat').trace('dropped');
     createLogger('chat').debug('two\\nlines', 3, { a: 1 });
     const cause = Object.assign(new Error('inner'), { headers: { authorization: 'secret' } });
     createLogger('chat').warn(new Error('outer', { cause }));
     setFileWriter(null);
     createLogger('file').info(lines);`,
    { LOG_LEVEL: 'debug', LOG_SCOPES: 'db:error' },
  );

  const [kept, twoLines, failure, file] = records;
  assert.deepEqual([kept?.level, kept?.scope, kept?.msg], [50, 'db', 'kept']);
  assert.deepEqual([twoLines?.level, twoLines?.scope, twoLines?.msg], [20, 'chat', 'two\nlines 3 { a: 1 }']);
  assert.match(failure?.msg ?? '', /^Error: outer\n.*\ncaused by: Error: inner\n/s);
  assert.doesNotMatch(failure?.msg ?? '', /secret/);
  // The file's lines are logged as an array: JSON writes the newline as `\n`, then `inspect`
  // doubles the backslash. The pattern therefore looks for two.
  assert.match(
    file?.msg ?? '',
    /{"time":"[-\d]+T[:\d]+\.\d{3}Z","level":"debug","scope":"chat","msg":"two\\\\nlines 3/,
  );
});

test('failures that nobody handled are logged, redacted, and the program goes on', async () => {
  // The errors are thrown in microtasks so that they do not reject the script itself. Each timer
  // wait lets the handlers log a failure before the next one comes or the redactor changes. The
  // second install must add nothing, or failures would be logged twice.
  const { records, exitCode } = await run(
    `import { EventEmitter } from 'node:events';
     import { setTimeout } from 'node:timers/promises';
     import { installCrashReporting, reportRendererError, setCrashRedactor } from ${INDEX};
     const shell = Object.assign(new EventEmitter(), { keepCrashRecords() { throw new Error('no folder'); } });
     installCrashReporting(shell);
     installCrashReporting(shell);
     shell.emit('processGone', { kind: 'renderer', reason: 'crashed', exitCode: 5 });
     shell.emit('processGone', { kind: 'gpu', reason: 'killed', exitCode: null });
     setCrashRedactor((text) => text.replaceAll('Ada', '[name]'));
     queueMicrotask(() => { throw new Error('Ada is unknown'); });
     await setTimeout();
     queueMicrotask(() => { throw Object.create(null); });
     await setTimeout();
     Promise.reject('plain text');
     await setTimeout();
     reportRendererError({ message: 'Ada failed', source: 'page.js:1:2' });
     setCrashRedactor(() => { throw new Error('closed'); });
     reportRendererError({ message: 'Ada failed' });`,
  );

  assert.equal(exitCode, 0);
  // Empty details and stacks leave trailing blanks, hence `trim`. In the last record they stay
  // empty, because empty text never reaches the redactor; otherwise the marker would appear three
  // times.
  assert.deepEqual(
    records.map(({ level, msg }) => `${level} ${msg.split('\n')[0]?.trim()}`),
    [
      '40 crash records are not kept: no folder',
      '30 crash reporting installed',
      '50 renderer-gone: crashed (exitCode=5)',
      '50 child-gone: gpu: killed',
      '50 uncaught-exception: [name] is unknown Error: [name] is unknown',
      '50 uncaught-exception: object',
      '50 unhandled-async-error: plain text',
      '50 renderer: [name] failed page.js:1:2',
      '50 renderer: [text dropped]',
    ],
  );
});

test('a person at a terminal reads plain lines', { skip: process.platform !== 'linux' }, async () => {
  const script = `import { createLogger } from ${INDEX}; createLogger('db').info('ready');`;
  // `script` runs the command in a pseudo-terminal, which makes its output a TTY. The code travels
  // in a variable to avoid shell quoting.
  const command = `'${process.execPath}' --input-type=module --eval "$SCRIPT"`;
  const terminal = spawn('script', ['--quiet', '--command', command, '/dev/null'], {
    env: { ...process.env, SCRIPT: script, LOG_LEVEL: '', NO_COLOR: '1', FORCE_COLOR: undefined },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // `info` is padded to five characters and followed by a space; the terminal turns the newline
  // into `\r\n`.
  assert.match(await text(terminal.stdout), /^\d\d:\d\d:\d\d info {2}db ready\r\n$/);
});

test('a reader of standard output that goes away does not end the program', async () => {
  const child = start(
    `import { setTimeout } from 'node:timers/promises';
     import { createLogger } from ${INDEX};
     process.stdin.resume();
     await new Promise((resolve) => process.stdin.once('end', resolve));
     createLogger('a').info('nobody reads this');
     await setTimeout();
     createLogger('a').info('nor this');
     await setTimeout();`,
  );
  // The order matters: the reading end closes first, and the end of input then tells the child to
  // write.
  child.stdout.destroy();
  child.stdin.end();
  assert.deepEqual(await once(child, 'exit'), [0, null]);
});

/**
 * A quoted absolute URL, since an evaluated script would resolve a relative path from the working
 * directory.
 */
const INDEX = JSON.stringify(import.meta.resolve('./index.ts'));

function start(script: string, env: Record<string, string> = {}) {
  return spawn(process.execPath, ['--input-type=module', '--eval', script], {
    env: { ...process.env, LOG_LEVEL: '', LOG_SCOPES: '', ...env },
    stdio: ['pipe', 'pipe', 'inherit'],
  });
}

async function run(script: string, env?: Record<string, string>) {
  const child = start(script, env);
  // Both are awaited together, as a child with a full pipe might not exit until someone reads.
  const [output, [exitCode]] = await Promise.all([text(child.stdout), once(child, 'exit')]);
  const records = output
    .split('\n')
    .filter(Boolean)
    .map((line): { level: number; scope: string; msg: string } => JSON.parse(line));
  return { records, exitCode };
}
