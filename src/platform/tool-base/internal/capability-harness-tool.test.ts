import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'node:test';
import Type from 'typebox';
import { type AcquiredRun, CapabilityHarnessTool, type ToolPrivacy } from './capability-harness-tool.ts';
import { MaskedImagePolicy } from './masked-images.ts';
import type { ToolResult } from './model-tool.ts';
import { auditCapture } from './redaction-audit.ts';

const image = { type: 'image', data: 'cmVhbA==', mimeType: 'image/png' } as const;
const answer: ToolResult = { content: [{ type: 'text', text: 'Avery' }, image], details: { by: 'Avery' } };
/**
 * Both are aborted from the start, which does not matter here: the tool only records its signal,
 * and the test compares which object it was.
 */
const signals = { run: AbortSignal.abort(), call: AbortSignal.abort() };

class LookTool extends CapabilityHarnessTool<{ result: ToolResult }, { what: string }> {
  readonly name = 'look';
  readonly label = 'Look';
  readonly description = '';
  readonly parameters = Type.Object({ what: Type.String() });
  readonly privacy: ToolPrivacy;
  readonly canMask: boolean;
  /**
   * One entry for each run, as parameters, signal and call id in that order.
   */
  calls: unknown[] = [];

  constructor(privacy: ToolPrivacy, canMask = true) {
    super();
    this.privacy = privacy;
    this.canMask = canMask;
  }

  acquire(): AcquiredRun<{ result: ToolResult }> {
    // A rejection here stands for an image that cannot be masked; `cleanPart` decides what becomes
    // of it.
    const maskImage = async (data: string) => {
      if (!this.canMask) throw new Error('no page');
      return `masked ${data}`;
    };
    const privacy = { redactText: (text: string) => `<${text}>`, scrubDetails: () => 'scrubbed', maskImage };
    return { run: { result: answer }, privacy, signal: signals.run };
  }

  async run(params: { what: string }, { result }: { result: ToolResult }, signal: AbortSignal, toolCallId: string) {
    this.calls.push([params, signal, toolCallId]);
    return result;
  }
}

/**
 * Without `abortSignal` the context holds undefined, and `execute` falls back to the signal from
 * `acquire`.
 */
const execute = (tool: LookTool, abortSignal?: AbortSignal) =>
  tool.execute('call-1', { what: 'page' }, () => {}, {}, undefined, { abortSignal });

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tool-base-'));
});
afterEach(() => {
  // Otherwise the next test would still audit, into a folder that is gone.
  delete process.env.ZIVRA_REDACTION_AUDIT;
  rmSync(folder, { recursive: true });
});

test('cleans texts, details and images, and the cleaned image may go to a model', async () => {
  const clean = await execute(new LookTool({ scrubResult: true, maskImages: true }));
  const masked = { ...image, data: 'masked cmVhbA==' };
  assert.deepEqual(clean, { content: [{ type: 'text', text: '<Avery>' }, masked], details: 'scrubbed' });
  const policy = new MaskedImagePolicy();
  assert.match(policy.verify(clean.content[1] as typeof image).zivraMask, /^[0-9a-f]{64}$/);
  // Equal content is not enough: this copy is not the object that `markMasked` registered, and it
  // carries no receipt.
  assert.throws(() => policy.verify(masked), /verified masked screenshot/);
});

test('leaves alone what the tool does not ask to be cleaned', async () => {
  assert.deepEqual(await execute(new LookTool({ scrubResult: false, maskImages: false })), answer);
});

test('an image that cannot be masked is dropped where the tool can do without it, and else fails the call', async () => {
  const flags = { scrubResult: true, maskImages: true };
  // `cleanPart` gives undefined for the image, and `cleanResult` filters it out, so only the text
  // is left.
  const { content } = await execute(new LookTool({ ...flags, optionalImages: true }, false));
  assert.deepEqual(content, [{ type: 'text', text: '<Avery>' }]);
  await assert.rejects(execute(new LookTool(flags, false)), /no page/);
});

test('runs with the signal of the call, or else with that of the run', async () => {
  const tool = new LookTool({ scrubResult: true, maskImages: true });
  await execute(tool, signals.call);
  await execute(tool);
  const used = tool.calls.map((call) => (call as unknown[])[1]);
  assert.ok(used[0] === signals.call && used[1] === signals.run);
});

test('the audit keeps results and captures before and after, for the user alone', async () => {
  const audit = join(folder, 'new', 'audit');
  const tool = new LookTool({ scrubResult: true, maskImages: true });
  // Switches the audit off in spite of the capital and the spaces, so the files below hold one
  // call of the tool, not two.
  process.env.ZIVRA_REDACTION_AUDIT = ' False ';
  await execute(tool);
  // The spaces around the path are dropped, and both missing folders are made.
  process.env.ZIVRA_REDACTION_AUDIT = ` ${audit} `;
  await execute(tool);
  auditCapture('unmasked', Buffer.from('real'));
  auditCapture('masked', Buffer.from('safe'));

  const files = readdirSync(audit).sort();
  // Reads only the digits in front, so "7-look-after.txt" gives 7, and the names are then counted
  // from 0.
  const first = Number.parseInt(files[0]!, 10); // the numbers go on from test to test
  const contents = files.map((name) => [
    name.replace(/^\d+/, (number) => String(Number(number) - first)),
    readFileSync(join(audit, name), 'utf8'),
  ]);
  // Before and after share one number, as do the two captures. Images appear only by length:
  // "cmVhbA==" has 8 characters, and "masked " in front makes 15.
  assert.deepEqual(contents, [
    ['0-look-after.txt', '<Avery>\n[image 15 base64 chars]'],
    ['0-look-before.txt', 'Avery\n[image 8 base64 chars]'],
    ['1-screenshot-masked.png', 'safe'],
    ['1-screenshot-unmasked.png', 'real'],
  ]);
  // Windows does not keep these permission bits.
  if (process.platform === 'win32') return;
  assert.equal(statSync(audit).mode & 0o777, 0o700);
  for (const name of files) assert.equal(statSync(join(audit, name)).mode & 0o777, 0o600);
});

test('an audit that cannot be written never fails the tool', async () => {
  // The path leads through this test file, so no folder can be made there.
  process.env.ZIVRA_REDACTION_AUDIT = join(import.meta.filename, 'no-folder');
  assert.equal((await execute(new LookTool({ scrubResult: true, maskImages: false }))).content.length, 2);
});
