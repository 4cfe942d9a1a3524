import type { HostTool } from '../../capabilities/harness/index.ts';
import type { ChatService } from '../../platform/chat/index.ts';
import type { ToolContext } from '../../platform/tool-base/index.ts';
import { ATTACHMENTS_FOLDER } from '../../shared/chat/attachments.ts';
import type { Late } from '../../shared/late.ts';
import { FILE_CALL_LIMIT_BYTES } from '../../shared/size-limits.ts';
import { parseWorkspaceKey } from '../../shared/workspace-contracts.ts';
import { chatRunOf } from './phone-chat/chat-run.ts';
import { MAX_CUT_BYTES } from './text-reads.ts';

const READS = ['fs_stat', 'fs_search', 'fs_read'];

type Chat = Late<Pick<ChatService, 'attachments'>>;

/** Lets the chat read what the user attached to it: that was their answer where reading is at Ask. Off still refuses. */
export function withAttachedReads(tools: Map<string, HostTool>, chat: Chat): Map<string, HostTool> {
  return new Map(
    [...tools].map(([name, { tool, ...host }]) => {
      if (!READS.includes(name)) return [name, { tool, ...host }];
      const execute: typeof tool.execute = (callId, args, onUpdate, context, ...rest) => {
        const { interactions } = context;
        const isGiven = interactions && isWhole(args) && isAttached(args.path, context, chat);
        const approve = async () => 'approved' as const;
        const own = isGiven ? { ...context, interactions: { ...interactions, approve } } : context;
        return tool.execute(callId, args, onUpdate, own, ...rest);
      };
      return [name, { tool: { ...tool, execute }, ...host }];
    }),
  );
}

/** As bytes, or in small pieces, the private values of a text would pass unseen. */
function isWhole({ encoding, offset = 0, length }: { encoding?: string; offset?: number; length?: number }): boolean {
  const pieces = Math.ceil(offset / FILE_CALL_LIMIT_BYTES);
  const isNext = pieces * FILE_CALL_LIMIT_BYTES - offset <= pieces * MAX_CUT_BYTES;
  return encoding !== 'base64' && length === undefined && isNext;
}

/** A text that was pasted can end like a message with attachments, and name any other file. */
function isAttached(path: string, context: ToolContext, chat: Chat): boolean {
  const run = chatRunOf(context);
  if (!run || !path.startsWith(`${ATTACHMENTS_FOLDER}/`)) return false; // the disk refuses a path with `..`
  const attached = chat.current?.attachments(parseWorkspaceKey(run.workspaceKey).item) ?? [];
  return attached.some((it) => it.path === path);
}
