import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseLogConfig } from './config.ts';

const levels: [value: string | undefined, level: string][] = [
  [undefined, 'info'],
  ['', 'info'],
  ['debug', 'debug'],
  ['DEBUG', 'info'],
  [' debug', 'info'],
  ['loud', 'info'],
  ['constructor', 'info'],
];

for (const [value, level] of levels) {
  test(`LOG_LEVEL ${JSON.stringify(value)} means ${level}`, () => {
    assert.equal(parseLogConfig({ LOG_LEVEL: value }).level, level);
  });
}

test('LOG_SCOPES keeps the pairs that are sound, the later of two for one scope', () => {
  const { scopes } = parseLogConfig({
    LOG_SCOPES: 'db:warn, jobs : trace ,chat,web:loud,:info,ui:,a:debug:error,db:error,',
  });
  assert.deepEqual(Object.fromEntries(scopes), { db: 'error', jobs: 'trace', a: 'debug' });
});
