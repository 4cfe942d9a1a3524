import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { loadEnvFile } from './load-env-file.ts';
import { parseEnvLine } from './parse-env-line.ts';

const lines: [line: string, key: string | null, value?: string][] = [
  ['KEY=value', 'KEY', 'value'],
  ['\uFEFF  export KEY \t=  value  \r', 'KEY', 'value'],
  ['KEY=', 'KEY', ''],
  ['KEY=a # b = c', 'KEY', 'a # b = c'],
  ['KEY="  a \'b\' "  ', 'KEY', "  a 'b' "],
  ["KEY='a\\n'", 'KEY', 'a\\n'],
  ['KEY="a\'', 'KEY', '"a\''],
  ['KEY="', 'KEY', '"'],
  ['export=1', 'export', '1'],
  ['exportKEY=1', 'exportKEY', '1'],
  ['1ABC=x', '1ABC', 'x'],
  ['export KEY', null],
  ['# KEY=value', null],
  ['', null],
  ['MY-KEY=x', null],
  ['MY.KEY=x', null],
  ['MY KEY=x', null],
  ['KEY=\rvalue', null],
  ['KEY=value\r\r', null],
  ['KEY=a\u2028b', null],
];

for (const [line, key, value] of lines) {
  test(`${JSON.stringify(line)} assigns ${key ?? 'nothing'}`, () => {
    assert.deepEqual(parseEnvLine(line), key === null ? null : { key, value });
  });
}

test('the environment wins over the file, and the first line of the file over later ones', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'zivra-env-'));
  t.after(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, '.env'), 'ZIVRA_ENV=work\nA=file\nB=first\nB=second\nEMPTY=x\nconstructor=y\n');
  writeFileSync(join(folder, '.env.work'), 'C=work');

  const plain = { A: 'set', EMPTY: '' };
  loadEnvFile(folder, plain);
  assert.deepEqual(plain, { A: 'set', EMPTY: '', ZIVRA_ENV: 'work', B: 'first', constructor: 'y' });

  const chosen = { ZIVRA_ENV: 'work' };
  loadEnvFile(folder, chosen);
  assert.deepEqual(chosen, { ZIVRA_ENV: 'work', C: 'work' });

  const missing = { ZIVRA_ENV: 'none' };
  loadEnvFile(folder, missing);
  assert.deepEqual(missing, { ZIVRA_ENV: 'none' });
});

for (const { TZ, zone } of [
  { TZ: ':/etc/localtime', zone: /^\w+/ },
  { TZ: '', zone: /^\w+/ },
  { TZ: 'Asia/Tokyo', zone: /^Asia\/Tokyo$/ },
]) {
  test(`the program's time zone has a name with TZ=${TZ}`, () => {
    const script = `await import('${import.meta.resolve('../index.ts')}');
      const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();
      console.log(new Intl.DateTimeFormat('en', { timeZone }) && (timeZone ?? ''));`;
    const args = ['--input-type=module', '--eval', script];
    assert.match(execFileSync(process.execPath, args, { env: { TZ }, encoding: 'utf8' }).trim(), zone);
  });
}
