import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createMemoryShell, type MemoryUtility } from '../../../shell/memory/index.ts';
import { isConnectorSelftest, runConnectorSelftest } from './connector-selftest.ts';

test('only "1" asks for the self-test', () => {
  const asks = ['1', 'true', '01', undefined].map((value) => isConnectorSelftest({ ZIVRA_CONNECTOR_SELFTEST: value }));
  assert.deepEqual(asks, [true, false, false, false]);
});

const cases: { name: string; run(connector: MemoryUtility, passMs: (ms: number) => void): void; isOk: boolean }[] = [
  { name: 'all is there', run: (connector) => connector.say({ type: 'selftest', ok: true }), isOk: true },
  { name: 'something is missing', run: (connector) => connector.say({ type: 'selftest', ok: false }), isOk: false },
  { name: 'the answer is another one', run: (connector) => connector.say({ ok: true }), isOk: false },
  { name: 'the process ends', run: (connector) => connector.exit(70), isOk: false },
  { name: 'no answer comes', run: (_, passMs) => passMs(20_000), isOk: false },
];

for (const { name, run, isOk } of cases) {
  test(`the self-test ${isOk ? 'passes' : 'fails'} when ${name}`, (t) => {
    t.mock.timers.enable({ apis: ['setTimeout'] });
    const lines: string[] = [];
    const write = t.mock.method(process.stdout, 'write', (line: string, done: () => void) => {
      lines.push(line);
      done();
      return true;
    });
    const shell = createMemoryShell();
    runConnectorSelftest(shell);
    const connector = shell.utilities[0]!;
    assert.deepEqual(connector.posted, [{ message: { type: 'selftest' }, ports: [] }]);
    run(connector, (ms) => t.mock.timers.tick(ms));
    connector.exit(null); // as it was killed
    write.mock.restore();
    assert.deepEqual(lines, [`connector-selftest: ${isOk ? 'ok' : 'failed'}\n`]);
    assert.equal(shell.app.exitCode, isOk ? 0 : 1);
  });
}
