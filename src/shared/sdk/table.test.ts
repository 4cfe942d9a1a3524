/*
 * Holds the contract tables against the lists of entry names that the bridges keep, and checks
 * rules that span all contracts. The merged `contracts` list feeds the checks on closed objects
 * and request keys; the others look at one table or at the lookup. A new entry therefore has to
 * appear in the matching list of names, and in the list of keyed entries if it takes a
 * `requestKey`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CAP_ENTRY_NAMES } from '../bridge/cap-entries.ts';
import { PLATFORM_ENTRY_NAMES } from '../bridge/platform-entries.ts';
import { platformContracts } from '../platform-contracts/index.ts';
import { capContracts, lookupContract } from './table.ts';

const contracts = Object.entries({ ...capContracts, ...platformContracts });

test('the table holds exactly the required capability entries', () => {
  // Both sides are sorted because only membership matters here. A missing name fails as much as an
  // extra one.
  assert.deepEqual(Object.keys(capContracts).sort(), [...CAP_ENTRY_NAMES].sort());
});

test('every platform entry with a contract is a required one, but four that the start can do without', () => {
  const others = ['access.turnOff', 'browser.find', 'data.diskFull', 'scriptRuns.newest'];
  const required = new Set<string>([...PLATFORM_ENTRY_NAMES, ...others]);
  // This looks in one direction only: a required name that has no contract does not fail here.
  assert.deepEqual(
    Object.keys(platformContracts).filter((name) => !required.has(name)),
    [],
  );
});

test('every object is closed or a map of one schema', () => {
  for (const [name, { args, result }] of contracts) assert.deepEqual(openObjects({ args, result }), [], name);
});

// Whoever passes a call on sends the same key again only for these.
test('the entries that act once per request key', () => {
  // Only a `requestKey` at the top level of the arguments counts, not one nested deeper.
  const keyed = contracts.filter(([, { args }]) => 'requestKey' in args.properties).map(([name]) => name);
  assert.deepEqual(keyed.sort(), [
    'access.setLevel',
    'access.turnOff',
    'chat.send',
    'database.delete',
    'database.put',
    'fs.mkdir',
    'fs.remove',
    'fs.rename',
    'fs.write',
    'harness.answer',
    'harness.continue',
    'harness.start',
    'interactions.resolve',
    'profile.update',
    'scheduleAdmin.create',
    'scheduleAdmin.runNow',
    'schedules.create',
    'scriptRuns.run',
    'scripts.run',
  ]);
});

test('a contract is found by its bridge and name, never by an inherited name', () => {
  assert.equal(lookupContract('cap', 'clock.now'), capContracts['clock.now']);
  assert.equal(lookupContract('platform', 'chat.send'), platformContracts['chat.send']);
  // The name exists, but on the other bridge, and the lookup does not fall back to that one.
  assert.equal(lookupContract('cap', 'chat.send'), undefined);
  for (const name of ['__proto__', 'constructor', 'toString', 'hasOwnProperty', '']) {
    assert.equal(lookupContract('cap', name), undefined, name);
    // The same names in place of the bridge are refused before a table is chosen.
    assert.equal(lookupContract(name, 'clock.now'), undefined, name);
  }
});

/**
 * Collects, at any depth, the object schemas that say nothing about additional fields. Both
 * `false` and a schema for the values count as an answer, so closed objects and maps pass. The
 * outer `{ args, result }` has no `type` and is only walked through.
 */
function openObjects(schema: object): object[] {
  const nested = Object.values(schema).flatMap((part) => (typeof part === 'object' && part ? openObjects(part) : []));
  const isOpen = 'type' in schema && schema.type === 'object' && !('additionalProperties' in schema);
  return isOpen ? [schema, ...nested] : nested;
}
