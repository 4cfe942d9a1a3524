import assert from 'node:assert/strict';
import { test } from 'node:test';
import Type from 'typebox';
import { mutate, read, subscribe } from '../../../shared/sdk/contract.ts';
import { closed } from '../../../shared/sdk/schemas.ts';
import { type EntryCaller, entryFactory, requireUserInterface } from './entry.ts';

const Answer = closed({ by: Type.String() });
const contracts = {
  'box.look': read(closed({}), Answer),
  'box.put': mutate(closed({}), Answer),
  'box.watch': subscribe(closed({}), Answer, 'latest'),
};
const entry = entryFactory(contracts, { owner: 'box', admit: requireUserInterface });
const initial = { by: 'open' };
const cases = [
  { built: entry('box.look', { read: () => ({ by: 'read' }) }), handler: 'read', answer: { by: 'read' } },
  { built: entry('box.put', { run: (_args, _caller, by) => ({ by }) }), handler: 'run', answer: { by: 'request 1' } },
  { built: entry('box.watch', { open: () => ({ initial, close() {} }) }), handler: 'open', answer: { initial } },
];

for (const { built, handler, answer } of cases) {
  test(`${built.name} is what its contract says, and only admitted callers reach its handler`, () => {
    const call = (caller: EntryCaller) => Reflect.get(built, handler)({}, caller, 'request 1');
    assert.partialDeepStrictEqual(built, { ...contracts[built.name as keyof typeof contracts], owner: 'box' });
    assert.partialDeepStrictEqual(call({ kind: 'ui', appId: null }), answer);
    assert.throws(() => call({ kind: 'ui', appId: 'notes' }), { code: 'unauthorized' });
  });
}
