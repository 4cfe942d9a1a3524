/*
 * Turns the recorded rows of tool calls into typed values that cards can show, or null when a row
 * is of another tool, unfinished or malformed. Each parser first asks finishedCall for the details
 * of its tool, then parses input and output, and checks what a schema alone cannot, such as
 * whether a file read answers the path that was asked for. Parsers that depend on the row alone
 * are wrapped in oncePerRow, so the same row object gives the same result object. A row must
 * therefore be replaced, not changed in place, when its content changes.
 */
import { type FileSendView, fileSendArgs, fileSendView } from '../../../src/shared/chat/file-send.ts';
import { parsePayload } from '../../../src/shared/chat/payload.ts';
import { type ChatPlan, chatPlanSchema } from '../../../src/shared/chat/plan.ts';
import { sourceUrl, type WebSearchResult, webSearchResultSchema } from '../../../src/shared/chat/search.ts';
import { PII_PREFIX } from '../../../src/shared/pii-token.ts';
import { isPlainObject } from '../../../src/shared/plain-object.ts';
import {
  type ChatToolRow,
  filesystemContracts,
  type MessageView,
  profileContracts,
  type UserProfile,
} from '../../../src/shared/sdk/index.ts';
import { finishedCall, oncePerRow, parseAs } from './recorded-call.ts';

export interface LatestPlan {
  plan: ChatPlan;
  tool: ChatToolRow;
  messageId: string;
  /** It comes from an answer before the last one. */
  earlier: boolean;
}

export interface FileRead {
  path: string;
  revision: string;
  encoding: 'utf8' | 'base64';
  content: string;
  /** Of the whole file, in bytes. */
  size: number;
  offset: number;
  /**
   * Null once the read has reached the end of the file.
   */
  nextOffset: number | null;
  whole: boolean;
}

export interface ScriptRunTarget {
  appId: string;
  script: string;
  runId: string;
}

export const parsePlanTool = oncePerRow((row): ChatPlan | null => {
  const plan = parseAs(chatPlanSchema, finishedCall(row, 'update_plan')?.output);
  // One blank step refuses the whole plan. A missing plan gives undefined here and so ends as null
  // too.
  return plan?.plan.every(({ step }) => step.trim()) ? plan : null;
});

export function latestPlan(messages: MessageView[]): LatestPlan | null {
  // The filter makes a new array, so reversing it in place leaves the caller's messages in order.
  // The tools below belong to the message, hence toReversed.
  const answers = messages.filter(({ role }) => role === 'assistant').reverse();
  for (const message of answers) {
    for (const tool of message.tools.toReversed()) {
      const plan = parsePlanTool(tool);
      // answers[0] is the newest answer, whether or not it holds a plan.
      if (plan) return { plan, tool, messageId: message.id, earlier: message !== answers[0] };
    }
  }
  return null;
}

export const parseWebSearchTool = oncePerRow((row): WebSearchResult | null => {
  const search = parseAs(webSearchResultSchema, finishedCall(row, 'web_search')?.output);
  if (!search) return null;
  const results = search.results.filter(({ url }) => sourceUrl(url));
  // Only 'ok' is lowered: three results of which two have a usable address give 'incomplete',
  // while any other state is kept.
  const isCut = results.length < search.results.length && search.state === 'ok';
  return { ...search, results, state: isCut ? 'incomplete' : search.state };
});

export const parseProfileGetTool = oncePerRow((row): { profile: UserProfile | null } | null => {
  const call = finishedCall(row, 'profile_get');
  const { args, result } = profileContracts['profile.get'];
  // The input is only a condition; the value is the parsed output. A profile of null still comes
  // wrapped in an object, so it differs from a row that is not recognised.
  return parseAs(args, call?.input) && parseAs(result, call?.output);
});

export const parseFileReadTool = oncePerRow((row): FileRead | null => {
  const call = finishedCall(row, 'fs_read');
  const { args, result } = filesystemContracts['fs.read'];
  const input = parseAs(args, call?.input);
  const output = parseAs(result, call?.output);
  if (!input || !output) return null;
  const { entry, encoding, content, nextOffset } = output;
  const { path, encoding: asked = 'utf8', offset = 0 } = input;
  // The reply must be for the path and encoding of the request, or its content would be shown
  // under the wrong name or form.
  if (entry.kind !== 'file' || entry.path !== path || encoding !== asked) return null;
  const { revision, size } = entry;
  const whole = offset === 0 && nextOffset === null;
  return { path, revision, encoding, content, size, offset, nextOffset, whole };
});

export const parseScriptsRunTool = oncePerRow((row): ScriptRunTarget | null => {
  const call = finishedCall(row, 'scripts_run');
  if (!call) return null;
  const input = parsePayload(call.input ?? '');
  const output = parsePayload(call.output ?? '');
  if (!isPlainObject(input) || !isPlainObject(output)) return null;
  const { appId, script } = input;
  const { runId } = output;
  return isId(appId) && isId(script) && isId(runId) ? { appId, script, runId } : null;
});

/** The request as it stood when the call ended. Null too for a call that was recorded for another conversation. */
export function parseSendFileTool(row: ChatToolRow, conversationId: string): FileSendView | null {
  const call = finishedCall(row, 'send_file_to_phone');
  // Both texts must fit their schemas, but only the output is kept.
  const file = parseAs(fileSendArgs, call?.input) && parseAs(fileSendView, call?.output);
  return file?.conversationId === conversationId && isConsistent(file) ? file : null;
}

function isConsistent({ state, problem, receipt }: FileSendView): boolean {
  if (state === 'failed') return problem !== null;
  // A missing receipt gives undefined, which equals no state, so a queued or received file without
  // one is refused.
  if (problem !== null || receipt?.state !== state) return false;
  return state === 'queued' || receipt.receivedAt !== null;
}

/** A placeholder of a private value names nothing that could be watched. */
function isId(value: unknown): value is string {
  // The length is 1 to 200 characters: an id of 201 is refused.
  return typeof value === 'string' && value.length >= 1 && value.length <= 200 && !value.includes(PII_PREFIX);
}
