import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { canonical } from './canonical.ts';

const cases: { name: string; json: string; text: string }[] = [
  {
    name: 'members are sorted at every depth, items are not',
    json: '{"b":[{"d":1,"c":2},0],"a":{}}',
    text: '{"a":{},"b":[{"c":2,"d":1},0]}',
  },
  { name: 'letters regardless of case', json: '{"Zeta":1,"alpha":2}', text: '{"alpha":2,"Zeta":1}' },
  {
    name: 'punctuation before digits before letters',
    json: '{"items":1,"item1":2,"item_2":3}',
    text: '{"item_2":3,"item1":2,"items":1}',
  },
  {
    name: 'names that read the same have an order too',
    json: '{"\u00e9":1,"e\u0301":2}',
    text: '{"e\u0301":2,"\u00e9":1}',
  },
  { name: 'a member may have any name', json: '{"a":1,"__proto__":{}}', text: '{"__proto__":{},"a":1}' },
  {
    name: 'other values are plain JSON',
    json: '["\\"\\n\\u0001é",-0,1e21,1e-7,true,null]',
    text: '["\\"\\n\\u0001é",0,1e+21,1e-7,true,null]',
  },
];

for (const { name, json, text } of cases) {
  test(name, () => assert.equal(canonical(JSON.parse(json)), text));
}

test('the order is the same on a computer that speaks Danish', () => {
  const code = `import { canonical } from './canonical.ts'; process.stdout.write(canonical({ å: 1, z: 2 }));`;
  const env = { ...process.env, LC_ALL: 'da_DK.UTF-8' };
  const printed = execFileSync(process.execPath, ['--input-type=module', '-e', code], {
    cwd: import.meta.dirname,
    env,
  });
  assert.equal(printed.toString(), '{"å":1,"z":2}');
});
