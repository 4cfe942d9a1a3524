/*
 * Builds packages from lists of files as a folder would give them, and checks both the result and
 * the refusals. One table pins the short message that a user sees, the other the detail that tells
 * an author which part is at fault. Nearly all cases start from a valid manifest and view and
 * spoil one thing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testDefinition, testPackage } from '../testing.ts';
import { sourcePackage } from './source-package.ts';

/**
 * No type is given, since sourcePackage derives it from the name.
 */
const file = (key: string, body: string | Uint8Array) => ({ key, body: Buffer.from(body) });
const manifest = file('manifest.json', JSON.stringify(testDefinition()));
const view = file('view.js', '// view.js');

test('a folder makes the same app as an archive', () => {
  // The manifest comes second here, so its place in the list does not matter. Equal revisions mean
  // equal definition, names, types and contents.
  assert.equal(sourcePackage([view, manifest]).revision, testPackage().revision);
});

/**
 * The cases follow the stages of the work. The oversized manifest is one byte above 262144 and
 * gets the same text as a missing one. The byte 0xff cannot occur in UTF-8, even between the
 * quotes of a JSON string. '{"id":"a"}' has all that parseManifest asks for and fails in the
 * validation after it.
 */
const refused: { name: string; files: ReturnType<typeof file>[]; text: string }[] = [
  {
    name: 'no manifest at its root',
    files: [{ ...manifest, key: 'app/manifest.json' }, view],
    text: 'An app needs manifest.json at its directory root.',
  },
  {
    name: 'a manifest that is too large',
    files: [file('manifest.json', ' '.repeat(262_145)), view],
    text: 'An app needs manifest.json at its directory root.',
  },
  {
    name: 'a manifest that is no text',
    files: [file('manifest.json', Buffer.from('"\xff"', 'latin1')), view],
    text: 'App manifest must be valid UTF-8 JSON.',
  },
  {
    name: 'an unfinished manifest',
    files: [file('manifest.json', '{')],
    text: 'App manifest must be valid UTF-8 JSON.',
  },
  { name: 'a manifest that is a list', files: [file('manifest.json', '[]')], text: 'Invalid app manifest.' },
  { name: 'a manifest without an id', files: [file('manifest.json', '{"id":1}')], text: 'Invalid app manifest.' },
  {
    name: 'a script that is no text',
    files: [manifest, file('view.js', Buffer.from([0xff]))],
    text: 'App text assets must be valid UTF-8.',
  },
  {
    name: 'a definition that breaks the rules',
    files: [file('manifest.json', '{"id":"a"}')],
    text: 'Invalid app definition.',
  },
  { name: 'a file that is no asset', files: [manifest, view, file('README.md', '')], text: 'Invalid app package.' },
];
for (const { name, files, text } of refused) {
  test(`a folder with ${name} is refused`, () => {
    assert.throws(() => sourcePackage(files), { code: 'invalid_args', userMessage: text });
  });
}

/**
 * The result schema requires toString without declaring it. Every ordinary object inherits that
 * name, so the fault shows up when own properties alone are counted.
 */
const SCRIPT = {
  ...{ name: 'fetch', entry: 'fetch.js' },
  inputSchema: { type: 'object', properties: {}, required: [], additionalProperties: false },
  resultSchema: { type: 'object', properties: {}, required: ['toString'], additionalProperties: false },
};
const SCHEDULE = { name: 'daily', script: 'fetch', cron: '0 8 * * *', timeZone: 'UTC', input: {} };
const field = (schema: object) => ({
  collections: [{ name: 'items', schema: { ...SCRIPT.inputSchema, properties: { n: schema } } }],
});
/**
 * The parts replace members of a valid definition. An undefined member is dropped by
 * JSON.stringify, so scripts is then missing altogether. The schedule with the wrong input uses a
 * script whose result schema is faulty and whose file is absent, yet the schedule is named: that
 * check comes before both others. Where the whole detail is given, it also shows that the value
 * 'secret' is not repeated.
 */
const faults: { parts: object; more?: string; detail: string | RegExp }[] = [
  { parts: { version: 'secret' }, detail: 'version: is unknown' },
  { parts: { scripts: undefined }, detail: 'must have required properties scripts' },
  { parts: { formatVersion: 1 }, detail: 'formatVersion: must be 2' },
  {
    parts: field({ type: 'integer' }),
    detail: /^collections\/0\/schema\/properties\/n: must be exactly {type: "string", /,
  },
  {
    parts: field({ type: 'number', minimum: 2, maximum: 1 }),
    detail: /^collection items: .* minimum above the maximum$/,
  },
  { parts: { views: [{ name: 'main', entry: './secret.js' }] }, detail: /^entry of main: must name a \.js file/ },
  { parts: { views: [{ name: 'main', entry: 'main.js' }] }, detail: 'main.js: this file is missing' },
  { parts: { schedules: [SCHEDULE] }, detail: 'schedule daily: there is no script fetch' },
  {
    parts: { scripts: [SCRIPT], schedules: [{ ...SCHEDULE, input: { a: 'secret' } }] },
    detail: 'schedule daily: its input does not match the inputSchema of script fetch',
  },
  { parts: { scripts: [SCRIPT] }, detail: /^script fetch: its schema requires an unknown field/ },
  { parts: {}, more: 'README.md', detail: /^README\.md: / },
];
test('whoever wrote an app that is refused can learn where its first fault lies', () => {
  for (const { parts, more, detail } of faults) {
    const files = [file('manifest.json', JSON.stringify({ ...testDefinition(), ...parts })), view];
    // The extra file comes last and holds 'secret' too; the detail must begin with its name.
    assert.throws(() => sourcePackage(more ? [...files, file(more, 'secret')] : files), { detail });
  }
});
