/*
 * Checks that a call of the tool is refused outside the chat's own run, and that the sender's wish
 * to read the file becomes a question to the user. `call` is the shared path: it gives `execute` a
 * stub sender, which checks what it receives, awaits `confirm` and returns a fixed view. The
 * answer to the question comes back as `isAllowed`, beside the result that the model gets.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CHAT_DEFINITION } from '../../platform/chat/index.ts';
import type { ApprovalOutcome, ApprovalRequest } from '../../platform/interactions/index.ts';
import type { ToolContext } from '../../platform/tool-base/index.ts';
import type { FileSendView } from '../../shared/chat/file-send.ts';
import type { ChatFileSender } from '../chat/file-sender.ts';
import { sendFileTool } from './send-file-tool.ts';

const browserCaller = {
  kind: 'app-view',
  appId: 'chat',
  definitionRevision: 'r',
  runId: 'run',
  isLive: () => true,
} as const;
/**
 * Has no `interactions`, so a call with it as it stands has nobody to ask. The tests below add or
 * replace single fields.
 */
const chat: ToolContext = { appId: 'chat', browserCaller, phoneChat: { runId: 'run' } };
/** Some providers make them as long as this. */
const CALL = 'call'.repeat(100);
const args = { path: '/apps/a.md', expectedRevision: 'r1', requestKey: 'key' };
const view = { id: 'request', state: 'queued' } as FileSendView;
/**
 * The `name` differs from the tool's, which shows that the question takes its name and summary
 * from the tool and the rest from the sender.
 */
const prompt = {
  ...{ appId: 'chat', action: 'fs.read', connectionId: 'fs:mount:apps', args: { path: args.path } },
  ...{ name: 'fs.stat', appName: 'Main', actionLabel: 'Read files', connectionName: '/apps' },
};

/** Calls the tool, and asks for the file as the sender would. */
async function call(context: ToolContext) {
  const { signal } = new AbortController();
  let isAllowed = false;
  const send: ChatFileSender['send'] = async (runId, callId, input, attempt) => {
    assert.deepEqual([runId, input], ['run', args]);
    // `CALL` has 400 characters, so an id that is passed on unchanged would fail here.
    assert.ok(callId.length <= 200);
    assert.deepEqual([attempt.caller, attempt.signal], [browserCaller, signal]);
    isAllowed = await attempt.confirm!(prompt, signal);
    return view;
  };
  const { tool } = sendFileTool({ send });
  const result = await tool.execute(CALL, args, () => {}, context, undefined, { abortSignal: signal });
  return { result, isAllowed };
}

test('the chat alone may select the tool, and does', () => {
  // With `assert.fail` as the sender, building the tool must not send anything.
  const { appId, actions, tool } = sendFileTool({ send: assert.fail });
  assert.deepEqual([appId, actions], ['chat', ['fs.read']]);
  assert.ok(CHAT_DEFINITION.actions.includes('fs.read'));
  assert.ok(CHAT_DEFINITION.profiles[0]!.tools.includes(tool.name));
});

test('the model reads how the request stands, and the user is asked for the whole file', async () => {
  const asked: ApprovalRequest[] = [];
  const answering = (outcome: ApprovalOutcome) => ({
    ask: assert.fail,
    async approve(request: ApprovalRequest) {
      asked.push(request);
      return outcome;
    },
  });
  const { result, isAllowed } = await call({ ...chat, interactions: answering('approved') });
  assert.deepEqual(result, { content: [{ type: 'text', text: JSON.stringify(view) }], details: {} });
  assert.ok(isAllowed);
  // One question in all. It bears the full call id of 400 characters, not the shorter key that the
  // sender gets.
  assert.deepEqual(asked, [
    {
      ...{ toolCallId: CALL, name: 'send_file_to_phone', args: prompt.args },
      ...{ actionId: 'fs.read', actionLabel: 'Read files', connectionId: 'fs:mount:apps', connectionName: '/apps' },
      summary: 'Read this whole file to send it to the selected paired phone?',
    },
  ]);
  // These outcomes resolve to false and do not throw, so a sender has to look at the value.
  for (const outcome of ['denied', 'expired', 'cancelled'] as const) {
    assert.equal((await call({ ...chat, interactions: answering(outcome) })).isAllowed, false);
  }
  // With no `interactions` the answer is false as well, not a silent yes.
  assert.equal((await call(chat)).isAllowed, false);
});

// Each context differs from `chat` in one field, so a single mismatch must be enough for a
// refusal.
for (const [name, context] of Object.entries<ToolContext>({
  'another app': { ...chat, appId: 'notes' },
  'a run without its chat': { ...chat, phoneChat: undefined },
  'another run': { ...chat, phoneChat: { runId: 'other' } },
  'the caller of another app': { ...chat, browserCaller: { ...browserCaller, appId: 'notes' } },
})) {
  // The code is compared, so that a failed assertion in the stub does not pass for a refusal.
  test(`${name} is refused`, () => assert.rejects(call(context), { code: 'unauthorized' }));
}
