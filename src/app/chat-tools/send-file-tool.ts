/*
 * Builds the host tool that hands a request for a file from the chat to the sender. `execute`
 * first checks that the app, the browser caller and the chat run belong together. Then it passes
 * on the arguments with the caller, the abort signal and a `confirm` callback, through which the
 * sender can ask the user. The view that the sender returns goes to the model as JSON.
 */
import type { HostTool } from '../../capabilities/harness/index.ts';
import { CHAT_APP_ID } from '../../platform/chat/index.ts';
import { EntryError } from '../../platform/registry/index.ts';
import { callRequestKey } from '../../platform/tool-base/index.ts';
import { fileSendArgs } from '../../shared/chat/file-send.ts';
import type { ChatFileSender } from '../chat/file-sender.ts';
import { approval } from './entry-tool.ts';
import { jsonResult } from './json-result.ts';
import { chatRunOf } from './phone-chat/chat-run.ts';

/**
 * Used for the tool and for the question to the user, so that both bear the same name.
 */
const NAME = 'send_file_to_phone';

/** Lets the chat send a file of the virtual disk to a paired phone. */
export function sendFileTool(sender: Pick<ChatFileSender, 'send'>): HostTool {
  return {
    appId: CHAT_APP_ID,
    actions: ['fs.read'],
    tool: {
      name: NAME,
      label: 'Send to phone',
      description:
        'Send one exact virtual file revision (at most 1 MiB) to a paired phone. Read fs_stat first. Returns metadata only. Queued is not received. With several phones, the owner selects a target in the file card, then presses Try again. No pairing returns a failed request that the owner can retry after pairing. Use a new UUID requestKey per intent. Do not create a new intent for a retry; the owner retries the stored request in its card.',
      parameters: fileSendArgs,
      async execute(toolCallId, args, _onUpdate, context, _invocation, { abortSignal }) {
        const { appId, browserCaller, interactions } = context;
        const runId = chatRunOf(context)?.runId;
        const isChat = appId === CHAT_APP_ID && browserCaller?.appId === CHAT_APP_ID;
        // Comes before the sender is touched. `!runId` has to stay: without it, a context with no
        // run could match a caller with none.
        if (!isChat || !runId || browserCaller.runId !== runId) throw new EntryError('unauthorized');
        // Some providers give a call an id of hundreds of characters.
        const view = await sender.send(runId, callRequestKey(runId, toolCallId), args, {
          ...{ caller: browserCaller, signal: abortSignal },
          confirm: approval(toolCallId, interactions, {
            name: NAME,
            summary: 'Read this whole file to send it to the selected paired phone?',
          }),
        });
        return jsonResult(view);
      },
    },
  };
}
