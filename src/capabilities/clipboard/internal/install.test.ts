import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Entry, EntryCaller } from '../../../platform/registry/index.ts';
import { clipboardEntries } from './install.ts';

const NOBODY: EntryCaller = { kind: 'ui', appId: 'notes' };

function open(text: string, isBroken = false) {
  const written: string[] = [];
  const [readText, writeText] = clipboardEntries({
    async readText() {
      if (isBroken) throw new Error('no display');
      return text;
    },
    async writeText(next) {
      if (isBroken) throw new Error('no display');
      written.push(next);
    },
  }) as [Extract<Entry, { kind: 'read' }>, Extract<Entry, { kind: 'mutate' }>];
  return {
    written,
    read: async () => readText.read({}, NOBODY),
    write: async (next: string) => writeText.run({ text: next }, NOBODY, ''),
  };
}

test('text passes up to 64 KiB, counted in bytes', async () => {
  const longest = 'ä'.repeat(32 * 1024);
  const { read, write, written } = open(longest);
  assert.deepEqual(await read(), { text: longest, bytes: 65_536 });
  assert.deepEqual(await write(longest), { written: true, bytes: 65_536 });
  assert.deepEqual(await write(''), { written: true, bytes: 0 });
  assert.deepEqual(written, [longest, '']);
});

test('what is too long, no plain text, or out of reach is refused, and nothing is written', async () => {
  const tooLong = `${'ä'.repeat(32 * 1024)}a`;
  const { read, write, written } = open(tooLong);
  await assert.rejects(read(), { code: 'unavailable', userMessage: 'Copied text exceeds the 64 KiB limit.' });
  for (const text of [tooLong, 'a\0b']) {
    await assert.rejects(write(text), {
      code: 'invalid_args',
      userMessage: 'Use plain text within 64 KiB without NUL characters.',
    });
  }
  assert.deepEqual(written, []);
  const broken = open('', true);
  await assert.rejects(broken.read(), { userMessage: 'The desktop clipboard could not be read.' });
  await assert.rejects(broken.write('a'), { userMessage: 'Text could not be copied to the desktop clipboard.' });
});
