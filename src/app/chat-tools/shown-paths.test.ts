/*
 * Checks how the file tools bring private values back to their spelling on the disk. A path is
 * redacted, restored as the profile has it and then looked up with `pathOnDisk`. For contents,
 * `written` plays a model that reads one text and writes another: `restoreArguments` runs on the
 * redacted text, the placeholders are filled in, and `execute` gets the result. Its stub tools do
 * not touch the disk, so the tests can share one file.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testRedactor } from '../../capabilities/profile/testing.ts';
import { redactJsonText, restoreJsonText, toolText } from '../../platform/tool-base/index.ts';
import { createTestDisk } from '../../platform/vfs/testing.ts';
import { pathOnDisk, withShownPaths } from './shown-paths.ts';

const pii = testRedactor();
const redact = (text: string) => pii.redact(text);
const { disk } = createTestDisk();
const mkdir = (path: string) => disk.mkdir('app:a', { path, requestKey: path });
mkdir('/apps/avery');
for (let index = 0; index < 120; index++) mkdir(`/apps/avery/${index}`); // more than a page of the list
// `Sacramento` and `sacramento` look the same once redacted, so an exact name has to win over the
// first match in the list.
for (const name of ['my AVERY.txt', 'avery+lindgrove.txt', 'Sacramento', 'sacramento']) mkdir(`/apps/avery/${name}`);

/**
 * In `/apps/avery/Avery/x` the first folder is found as `avery`, while the second has no match and
 * stays `Avery`.
 */
const paths = {
  'in another case': '/apps/avery/my AVERY.txt',
  'like a part of an address': '/apps/avery/avery+lindgrove.txt',
  'as in the profile': '/apps/avery/Sacramento',
  'that is not there yet': '/apps/avery/Avery/x',
  'that cannot be there': '/apps/Avery 100%',
};
for (const [name, path] of Object.entries(paths)) {
  test(`a model reaches a file with a private value ${name}`, () => {
    // This is the path as a call of the model brings it: restored with the spelling of the
    // profile, which `pathOnDisk` must turn into that of the disk.
    const restored = pii.restore(redactJsonText(path, redact));
    assert.equal(pathOnDisk(restored, disk, redact), path);
  });
}

const inProfileCase = '/apps/Avery/my Avery.txt';
const onDisk = '/apps/avery/my AVERY.txt';
/**
 * `path` names a file that exists, so its last name is looked up too. In `to` only the folder is,
 * and `my Avery.txt` stays as given.
 */
const calls = {
  send_file_to_phone: { args: { path: inProfileCase }, meant: { path: onDisk } },
  fs_rename: {
    args: { path: inProfileCase, to: inProfileCase },
    meant: { path: onDisk, to: '/apps/avery/my Avery.txt' }, // so that a name can change its case
  },
};
for (const [name, { args, meant }] of Object.entries(calls)) {
  test(`${name} gets the paths that the model means`, async () => {
    const seen: unknown[] = [];
    const execute = async (_callId: string, received: unknown) => {
      seen.push(received);
      return { content: [], details: {} };
    };
    const tool = { name, label: '', description: '', parameters: {}, execute };
    const tools = withShownPaths(new Map([[name, { actions: [], tool }]]), disk, redact);
    await tools.get(name)!.tool.execute('call', args, () => {}, { appId: 'a' }, undefined, { abortSignal: undefined });
    assert.deepEqual(seen, [meant]);
  });
}

const START = 100_000; // so far into the file that no call reads it whole
/**
 * The private words stand here in several spellings, and the profile alone could not give back
 * both `"Avery"` and `avery`. The text `__PII_EMAIL__` looks like a placeholder but belongs to the
 * file, and must come out unchanged.
 */
const code = 'say("Avery");\nconst size = Math.avery(0, 1);\nconst SACRAMENTO = 1;\nsend("__PII_EMAIL__", "Avery");\n';
const codeFile = { path: '/apps/avery/avery.js', truncate: false };
/**
 * Asked for anew before each write, since the revision follows the content. It is null until the
 * file exists.
 */
const revision = () => disk.stat(codeFile.path)?.revision ?? null;
// The parts go to 0, 50,000 and 100,000, so that the code begins exactly at `START`.
for (const [index, content] of [' '.repeat(START / 2), ' '.repeat(START / 2), code].entries()) {
  const place = { offset: (index * START) / 2, expectedRevision: revision(), requestKey: `code ${index}` };
  disk.write('app:a', { ...codeFile, content, ...place });
}

/**
 * Each pair is a text and its replacement. `replace` with a string changes the first match alone,
 * and `1;\n` is first found at the end of the `SACRAMENTO` line.
 */
const changes = {
  'in lines that stay': ['"Avery"', '"Avery"'],
  'in an expression of a changed line': ['(0, ', '(2, '],
  'in a new place': ['1;\n', '1;\nsay(-SACRAMENTO);\n'],
  'in a text that is put together': ['1;\n', `1;\nsay(\`\${Math.avery(1, 2)} left\`);\n`],
  'and a new name': ['1;\n', '1;\nsay("Dear Avery");\n'],
};
for (const [name, [from, to]] of Object.entries(changes)) {
  test(`a model that changes a file keeps the spelling of private values ${name}`, async () => {
    const path = redactJsonText(codeFile.path, redact);
    // The edit is made in the redacted text, so both sides of the pair must be redacted too, or
    // `from` would not be found.
    const content = redact(code).replace(redact(from!), redact(to!));
    const args = { ...codeFile, path, content, offset: START, expectedRevision: revision(), requestKey: 'new' };
    assert.equal(await written(args), code.replace(from!, to!));
  });
}

test('a variable keeps its spelling beside a constant, a text and a comment with the same word', async () => {
  const file = { path: '/apps/avery/bars.js', requestKey: 'bars' };
  // One word has three spellings in four places. The last line must keep `avery` while it gains
  // `AVERY_SIZE`, so one spelling for each value would not do.
  const bars = '// By Avery\nconst AVERY_SIZE = 7;\nconst avery = size("Avery");\nshow(1 / avery);\n';
  disk.write('app:a', { ...file, content: bars, expectedRevision: null });
  const [from, to] = ['1 /', '2 * AVERY_SIZE /'];
  const args = { ...file, content: redact(bars).replace(from, redact(to)) };
  const expectedRevision = disk.stat(file.path)!.revision;
  assert.equal(await written({ ...args, expectedRevision }), bars.replace(from, to));
});

for (const line of ['<p>Mobile: +1 (415) 555-0132</p>', '{"Mobile": 1, "phone": 4155550132}']) {
  test(`a phone number stays as it is in a line that changes: ${line}`, async () => {
    const file = { path: '/apps/cv.html', requestKey: line };
    // Both lines use this path, so the second write has to name the revision that the first one
    // left.
    disk.write('app:a', { ...file, content: line, expectedRevision: disk.stat(file.path)?.revision ?? null });
    const expectedRevision = disk.stat(file.path)!.revision;
    const changed = line.replace('Mobile', 'Number');
    assert.equal(await written({ ...file, content: redact(changed), expectedRevision }), changed);
  });
}

test('a private value in a table stays apart from the web address in the cell before it', async () => {
  // The name is plain in its own cell but percent-encoded inside the address, so the text around a
  // placeholder decides how its value is written.
  const table = 'https://a.example/1,Avery Lindgrove,"https://a.example/?q=Avery%20Lindgrove,Sacramento",x\n';
  const content = redactJsonText(table, redact);
  assert.equal(await written({ path: '/apps/a.csv', content, expectedRevision: null, requestKey: 'table' }), table);
});

test('a private value with a comma or a quote stays in its cell of a table', async () => {
  const profile = testRedactor({ 'Last Name': 'Doe, Jr.', 'GitHub URL': 'Bob "Bee" Ray' });
  const [name, nick] = ['Doe, Jr.', 'Bob "Bee" Ray'].map((it) => profile.redact(it));
  const content = `Name;Nick\n${name};${nick}\r\nfor ${name} (US),"${name}","${nick}"\n${name}`;
  // `Doe, Jr.` gets quotes for its comma, and `for Doe, Jr. (US)` gets them around the whole cell.
  // `Bob "Bee" Ray` has no separator and stays bare, but inside a cell in quotes its own quotes
  // are doubled.
  const table = 'Name;Nick\n"Doe, Jr.";Bob "Bee" Ray\r\n"for Doe, Jr. (US)","Doe, Jr.","Bob ""Bee"" Ray"\n"Doe, Jr."';
  const args = { content, expectedRevision: null, requestKey: 'cells' };
  assert.equal(await written({ ...args, path: '/apps/b.csv' }, '', profile), table);
  // This path is no CSV file, so the text is not split into cells and the values go in as they
  // are.
  assert.equal(await written({ ...args, path: '/apps/b.txt' }, '', profile), profile.restore(content));
});

test('a table of a Mac keeps its rows', async () => {
  // The rows end in a lone `\r`, which has to count as a separator and come back as it was.
  const table = 'name,city\rAvery,Sacramento\rBob,Rome\r';
  const content = redactJsonText(table, redact);
  assert.equal(await written({ path: '/apps/mac.csv', content, expectedRevision: null, requestKey: 'mac' }), table);
});

test('a copy of a file that was read has its spellings, and a new text those of the profile', async () => {
  const table = 'name;city\nAVERY;sacramento\n';
  const copy = { path: '/apps/copy.csv', expectedRevision: null, requestKey: 'copy' };
  assert.equal(await written({ ...copy, content: redact(table) }, table), table);
  // Once redacted, the last line equals one of the table, but the text as a whole is another. It
  // must not take over `AVERY;sacramento`.
  const letter = 'Dear Ms Doe,\nplease call me.\nAvery;Sacramento\n';
  assert.equal(await written({ ...copy, content: redact(letter) }, table), letter);
});

/** What a call of the model writes, with the private values in it, once it has read another text. */
async function written(args: { content: string; [name: string]: unknown }, read = '', profile = pii): Promise<string> {
  let text = '';
  const tool = { label: '', description: '', parameters: {} };
  const fsRead = { ...tool, name: 'fs_read', execute: async () => toolText({ encoding: 'utf8', content: read }) };
  const execute = async (_callId: string, { content }: { content: string }) => {
    text = content;
    return toolText({});
  };
  const plain = [fsRead, { ...tool, name: 'fs_write', execute }].map(
    (it) => [it.name, { actions: [], tool: it }] as const,
  );
  const tools = withShownPaths(new Map(plain), disk, redact);
  const call = (name: string, values: object) =>
    tools.get(name)!.tool.execute('call', values, () => {}, { appId: 'a' }, undefined, { abortSignal: undefined });
  // Has to come first: the wrapper notes the text when `fs_read` returns, and `restoreArguments`
  // looks it up where the target file gives no text.
  await call('fs_read', { path: '/apps/read' });
  const spelled = tools.get('fs_write')!.tool.restoreArguments!(args) as { content: string | string[] };
  const restore = (part: string) => restoreJsonText(part, (hidden) => profile.restore(hidden));
  // For a CSV file this is an array. Each cell is restored by itself, and `execute` joins them
  // again.
  const content = Array.isArray(spelled.content) ? spelled.content.map(restore) : restore(spelled.content);
  await call('fs_write', { ...spelled, content });
  return text;
}
