/*
 * Holds validateDefinition to two tables of cases, one of manifests that it takes and one of those
 * that it refuses, each run as a test of its own. A row gives only the parts in which it differs
 * from testDefinition(), and the app's id is 'notes' throughout. Separate tests then cover the
 * limit on the whole size, the freezing of the result and the names of assets.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AppDefinition } from '../../../shared/sdk/index.ts';
import { testDefinition } from '../testing.ts';
import { validAssetKey } from './asset-key.ts';
import { type PackageDefinition, validateDefinition } from './definition.ts';
import type { RecordSchema } from './record-schema.ts';

const MAIN = { name: 'main', entry: 'view.js' };
const PROFILE: AppDefinition['profiles'][number] = {
  name: 'writer',
  instructions: '',
  tools: [],
  thinkingLevel: 'off',
  piiPolicy: 'redact',
};
/**
 * The part between the colons names the app that owns the data. Here it is 'tasks' and not
 * 'notes', so this counts as another app's data.
 */
const USE = { connection: 'database:tasks:items', actions: ['database.read'] };
const schema = (properties: RecordSchema['properties'], required: string[] = []): RecordSchema => ({
  type: 'object',
  properties,
  required,
  additionalProperties: false,
});
/**
 * The limits are small so that one character decides: a topic of 'abc' fits, 'abcd' does not.
 * Leaving out `deep` is fine, as only `topic` is required.
 */
const SCRIPT = {
  name: 'fetch',
  entry: 'lib/fetch.js',
  inputSchema: schema({ topic: { type: 'string', maxLength: 3 }, deep: { type: 'boolean' } }, ['topic']),
  resultSchema: schema({}),
};
/**
 * The input is typed loosely and then cast, so that rows can pass one that does not suit the
 * script.
 */
const scheduled = (input: PackageDefinition['scripts'][number] | object, script = 'fetch') => ({
  scripts: [SCRIPT],
  schedules: [{ name: 'daily', script, cron: '0 8 * * *', timeZone: 'UTC', input: input as Record<string, string> }],
});
const kept = (properties: RecordSchema['properties'], required?: string[]) => ({
  collections: [{ name: 'items', schema: schema(properties, required) }],
});

/**
 * An array that holds itself. JSON.stringify would throw its own error on it, so the walk through
 * the input has to end first, at its greatest depth.
 */
const cycle: unknown[] = [];
cycle.push(cycle);

/**
 * Several rows sit right on a limit: 65,536 bytes of instructions, a minimum equal to its maximum,
 * a topic of three characters. The `__proto__` row goes through JSON.parse because that makes it
 * an ordinary own key, while an object literal would set the prototype.
 */
const accepted: { name: string; parts: Partial<PackageDefinition> }[] = [
  { name: 'an app without schedules and uses', parts: {} },
  { name: 'instructions of 64 KiB', parts: { profiles: [{ ...PROFILE, instructions: 'a'.repeat(65_536) }] } },
  {
    name: 'a text and a number that have one size',
    parts: kept({ a: { type: 'string', minLength: 2, maxLength: 2 }, b: { type: 'number', minimum: 1, maximum: 1 } }),
  },
  { name: 'the declared use of another app', parts: { actions: ['database.read'], uses: [USE] } },
  { name: 'a schedule whose input suits its script', parts: scheduled({ topic: 'abc' }) },
  {
    name: 'fields with the names that objects inherit',
    parts: kept(JSON.parse('{"__proto__":{"type":"null"},"toString":{"type":"null"}}'), ['__proto__']),
  },
];
for (const { name, parts } of accepted) {
  test(`${name} is accepted`, () => {
    // Comparing with a freshly built definition shows that the copy neither drops nor adds
    // anything.
    assert.deepEqual(validateDefinition(testDefinition(parts), 'notes'), testDefinition(parts));
  });
}

/**
 * The parts are typed as plain objects because many would not compile as a definition. The byte
 * rule shows with 32,769 times 'é': two bytes each make 65,538, above 65,536, though the
 * characters are far fewer. The last row breaks two rules, with instructions of 131,072 bytes
 * beside the bad use, and so pins that uses are checked first.
 */
const refused: { name: string; parts: object; text?: string }[] = [
  { name: 'another id', parts: { id: 'other' } },
  { name: 'code in the format without code', parts: { formatVersion: 1 } },
  { name: 'code without scripts', parts: { scripts: undefined } },
  { name: 'a function', parts: { name: () => '' } },
  { name: 'a number that JSON has no word for', parts: kept({ a: { type: 'number', minimum: 0, maximum: Infinity } }) },
  { name: 'a cycle', parts: { actions: cycle } },
  { name: 'two profiles of one name', parts: { profiles: [PROFILE, PROFILE] } },
  { name: 'two collections of one name', parts: { collections: [...kept({}).collections, ...kept({}).collections] } },
  { name: 'two views of one name', parts: { views: [MAIN, MAIN] } },
  { name: 'two scripts of one name', parts: { scripts: [SCRIPT, SCRIPT] } },
  {
    name: 'two schedules of one name',
    parts: { scripts: [SCRIPT], schedules: [1, 2].flatMap(() => scheduled({ topic: '' }).schedules) },
  },
  { name: 'a view that is no module', parts: { views: [{ name: 'main', entry: 'view.css' }] } },
  { name: 'a view outside of the package', parts: { views: [{ name: 'main', entry: '../view.js' }] } },
  {
    name: 'instructions of more bytes than characters',
    parts: { profiles: [{ ...PROFILE, instructions: 'é'.repeat(32_769) }] },
  },
  { name: 'a required field that the schema lacks', parts: kept({}, ['toString']) },
  { name: 'a text that can have no length', parts: kept({ a: { type: 'string', minLength: 3, maxLength: 2 } }) },
  {
    name: 'a number that can have no value',
    parts: { scripts: [{ ...SCRIPT, resultSchema: schema({ a: { type: 'number', minimum: 2, maximum: 1 } }) }] },
  },
  { name: 'a schedule without its script', parts: scheduled({ topic: '' }, 'none') },
  { name: 'a scheduled input that lacks a field', parts: scheduled({}) },
  { name: 'a scheduled input with a field too many', parts: scheduled({ topic: '', more: 1 }) },
  { name: 'a scheduled input that is too long', parts: scheduled({ topic: 'abcd' }) },
  {
    name: 'a use of its own data',
    parts: { actions: ['database.read'], uses: [{ ...USE, connection: 'scripts:notes' }] },
    text: 'Invalid data use.',
  },
  {
    name: 'two uses of one connection',
    parts: { actions: ['database.read'], uses: [USE, { ...USE, actions: ['database.read'] }] },
    text: 'Invalid data use.',
  },
  {
    name: 'a use that it does not request',
    parts: { uses: [USE], profiles: [{ ...PROFILE, instructions: 'é'.repeat(65_536) }] },
    text: 'Invalid data use.',
  },
];
for (const { name, parts, text = 'Invalid app definition.' } of refused) {
  test(`${name} is refused`, () => {
    // Laid over the finished definition, so that an explicit `scripts: undefined` replaces the
    // scripts.
    const input = { ...testDefinition(), ...parts };
    assert.throws(() => validateDefinition(input, 'notes'), { code: 'invalid_args', userMessage: text });
  });
}

// The 1,200 actions take 188 bytes each with quotes and comma, some 225,600 in all. That leaves
// less than 37,000 for the rest, so the instructions stay below their own limit of 65,536 and the
// extra byte can break only the limit on the whole.
test('a definition takes at most 256 KiB', () => {
  const actions = Array.from({ length: 1_200 }, (_, index) => `${index}`.padEnd(185, '.'));
  const definition = testDefinition({ actions });
  const room = 262_144 - JSON.stringify(definition).length;
  const profiles = (length: number) => [{ ...PROFILE, instructions: 'a'.repeat(length) }];
  // The brackets of the profile list are already counted in the definition, so only the profile
  // itself is subtracted. All is ASCII, hence one character is one byte.
  const length = room - JSON.stringify(profiles(0)[0]).length;
  validateDefinition({ ...definition, profiles: profiles(length) }, 'notes');
  assert.throws(() => validateDefinition({ ...definition, profiles: profiles(length + 1) }, 'notes'));
});

// Two separate promises: a change to the input does not reach the result, and the result is frozen
// down to its nested objects. Object.assign throws a TypeError on a frozen target.
test('nobody can change a definition that was accepted', () => {
  const input = testDefinition({ collections: kept({ a: { type: 'null' } }).collections });
  const definition = validateDefinition(input, 'notes');
  input.collections[0]!.name = 'changed';
  assert.equal(definition.collections[0]!.name, 'items');
  assert.throws(() => Object.assign(definition, { name: '' }), TypeError);
  assert.throws(() => Object.assign(definition.collections[0]!.schema.properties, { b: null }), TypeError);
});

test('the name of an asset is a plain relative one with a known ending', () => {
  // The last name has 509 + 3 = 512 characters, the greatest length. With 510 it is 513 and stands
  // among the refused.
  const valid = ['view.js', 'lib/util.js', 'img/a.b.png', '_a/B-1.woff2', `${'a'.repeat(509)}.js`];
  const invalid = ['', 'js', '.js', '/view.js', 'a//b.js', 'a/', 'a/../b.js', './b.js', 'a\\b.js', 'a b.js', 'a%20.js'];
  const unknown = ['a.JS', 'a.jpeg', 'a.json', 'a.html', 'a.js\n', 'a.js/b', `${'a'.repeat(510)}.js`];
  // One filter over all three lists proves both sides: every valid name is kept, and none of the
  // others.
  assert.deepEqual([...valid, ...invalid, ...unknown].filter(validAssetKey), valid);
});
