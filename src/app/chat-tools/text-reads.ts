import { isUtf8 } from 'node:buffer';
import type { HostTool } from '../../capabilities/harness/index.ts';
import type { ToolContext } from '../../platform/tool-base/index.ts';
import type { EntryTypes, filesystemContracts } from '../../shared/sdk/index.ts';
import { jsonResult } from './json-result.ts';

type Read = EntryTypes<typeof filesystemContracts>['fs.read'];

/** The bytes of a character that a piece of a file can end with, and leave to the next one. */
export const MAX_CUT_BYTES = 3;

/**
 * Gives a model every text as text, whatever its encoding and wherever a piece of it ends. As bytes, the private values in
 * it would pass unseen.
 */
export function withTextReads(tools: Map<string, HostTool>): Map<string, HostTool> {
  const read = tools.get('fs_read');
  if (!read) return tools;
  const execute: typeof read.tool.execute = async (callId, args: Read['args'], onUpdate, context, ...rest) => {
    const asBytes = { ...args, encoding: 'base64' };
    const { content } = await read.tool.execute(callId, asBytes, onUpdate, asking(context, args), ...rest);
    const answer: Read['result'] = JSON.parse((content[0] as { text: string }).text);
    const bytes = Buffer.from(answer.content, 'base64');
    const found = textIn(bytes, !args.offset, answer.nextOffset === null);
    if (args.encoding === 'base64') {
      if (found?.text) throw new Error('This is a text. Read it as utf8.');
      return jsonResult(answer);
    }
    if (!found) throw new Error('The byte range is not valid UTF-8. Use base64.');
    const nextOffset = answer.nextOffset && answer.nextOffset - found.cut;
    return jsonResult({ ...answer, encoding: 'utf8', content: found.text, nextOffset });
  };
  return new Map([...tools, ['fs_read', { ...read, tool: { ...read.tool, execute } }]]);
}

/** The user reads the call as the model made it. */
function asking({ interactions, ...context }: ToolContext, { encoding }: Read['args']): ToolContext {
  if (!interactions) return context;
  const approve: typeof interactions.approve = ({ args, ...request }, signal) => {
    const { encoding: _, ...shown } = args as Read['args'];
    return interactions.approve({ ...request, args: { ...shown, ...(encoding && { encoding }) } }, signal);
  };
  return { ...context, interactions: { ...interactions, approve } };
}

/** `cut`: the bytes of a character that goes on after this piece. */
function textIn(bytes: Buffer, isBeginning: boolean, isEnd: boolean): { text: string; cut: number } | null {
  const isRestOfCharacter = (byte: number) => (byte & 0xc0) === 0x80;
  const start = isBeginning
    ? 0
    : Math.max(
        0,
        bytes.findIndex((byte) => !isRestOfCharacter(byte)),
      );
  for (let cut = 0; cut <= (isEnd ? 0 : MAX_CUT_BYTES); cut++) {
    const whole = bytes.subarray(start, bytes.length - cut);
    if (isUtf8(whole) && (whole.length > 0 || cut === 0)) return { text: whole.toString(), cut };
  }
  const mark = isBeginning && bytes.length > 1 ? bytes.readUInt16BE() : 0;
  const encoding = mark === 0xfffe ? 'utf-16le' : mark === 0xfeff ? 'utf-16be' : 'windows-1252';
  const text = new TextDecoder(encoding).decode(bytes);
  // Words of such letters alone are in one of the encodings of Russian, Chinese and others, which cannot be told apart.
  const isOther = encoding === 'windows-1252' && /[\x80-\xff]{4}/.test(bytes.toString('latin1'));
  return isOther || /[^\P{Cc}\s]/u.test(text) ? null : { text, cut: 0 };
}
