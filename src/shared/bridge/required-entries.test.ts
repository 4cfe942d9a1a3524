import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CAP_ENTRY_NAMES } from './cap-entries.ts';
import { PLATFORM_ENTRY_NAMES } from './platform-entries.ts';

const lists = [
  { name: 'platform', names: PLATFORM_ENTRY_NAMES, count: 128 },
  { name: 'capability', names: CAP_ENTRY_NAMES, count: 63 },
];

for (const { name, names, count } of lists) {
  test(`the required ${name} entries are ${count} different valid names`, () => {
    assert.equal(names.length, count);
    assert.equal(new Set<string>(names).size, count);
    assert.deepEqual(
      names.filter((it) => it.length > 64 || !/^[a-z][a-zA-Z0-9]*(\.[a-z][a-zA-Z0-9]*)+$/.test(it)),
      [],
    );
  });
}
