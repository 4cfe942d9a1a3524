/*
 * Runs tools bound by `bindTools` under the `redact` policy, with a redactor made from a test
 * profile. The stub tools record what reaches them, which shows the restored values, while the
 * returned result shows what the model would see.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import Type from 'typebox';
import type { ModelTool, ToolContext } from '../../../../platform/tool-base/index.ts';
import { testRedactor } from '../../../profile/testing.ts';
import { ProfilePiiContentRedactor } from '../privacy/pii-content-redactor.ts';
import { bindTools } from './run-tools.ts';

const redactor = new ProfilePiiContentRedactor(testRedactor());
/**
 * What follows the arguments in `execute`. The last entry must be an object, because the error
 * path reads `abortSignal` from it.
 */
const call = [() => {}, {} as ToolContext, null, { abortSignal: undefined }] as const;

test('no text is written with a placeholder that has no value', async () => {
  const written: unknown[] = [];
  const write: ModelTool = {
    name: 'fs_write',
    label: 'Write',
    description: '',
    parameters: Type.Object({ content: Type.String() }),
    async execute(_id, { content }) {
      written.push(content);
      return { content: [] };
    },
  };
  const [tool] = bindTools([write], { piiPolicy: 'redact' }, redactor);
  // The first placeholder has a value and the second has none, so the whole call fails before the
  // stub runs and `written` stays empty.
  const letter = { content: 'From __PII_FIRST_NAME__, __PII_PAGER__' };
  await assert.rejects(tool!.execute('1', letter, ...call), {
    message: 'There is no value for __PII_PAGER__. Ask the user for it, or leave it out.',
  });
  await tool!.execute('2', { content: 'From __PII_FIRST_NAME__' }, ...call);
  assert.deepEqual(written, ['From Avery']);
});

test('a link on a page is opened letter for letter, after a question if it has private values', async () => {
  const opened: unknown[] = [];
  const openPage: ModelTool = {
    name: 'open_page',
    label: 'Open',
    description: '',
    parameters: Type.Object({ url: Type.String() }),
    async execute(_id, { url }, _onUpdate, { asksFirst }) {
      opened.push([url, asksFirst]);
      return { content: [{ type: 'text', text: '{"links":["https://jobs.example/avery/123"]}' }] };
    },
  };
  // Both steps need the same bound tool, since the links it has shown are remembered per
  // `bindTools` call.
  const [tool] = bindTools([openPage], { piiPolicy: 'redact' }, redactor);
  const open = async (url: string) => {
    const { content } = await tool!.execute('1', { url }, ...call);
    return content[0]!.type === 'text' ? JSON.parse(content[0]!.text).links[0] : '';
  };
  const link = await open('https://jobs.example/');
  assert.equal(link, 'https://jobs.example/__PII_FIRST_NAME__/123');
  await open(link);
  // Ends in 124, a link that no answer has shown, so the name comes back as the profile spells it,
  // `Avery`. The link ending in 123 was shown with `avery` and keeps that spelling.
  await open('https://jobs.example/__PII_FIRST_NAME__/124');
  assert.deepEqual(opened, [
    ['https://jobs.example/', undefined],
    ['https://jobs.example/avery/123', true],
    ['https://jobs.example/Avery/124', true],
  ]);
});
