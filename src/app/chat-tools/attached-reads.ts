import type { HostTool } from '../../capabilities/harness/index.ts';
import type { ChatService } from '../../platform/chat/index.ts';
import type { ToolContext } from '../../platform/tool-base/index.ts';
import type { VirtualFileSystem } from '../../platform/vfs/index.ts';
import { ATTACHMENTS_FOLDER } from '../../shared/chat/attachments.ts';
import type { Late } from '../../shared/late.ts';
import type { EntryTypes, filesystemContracts } from '../../shared/sdk/index.ts';
import { parseWorkspaceKey } from '../../shared/workspace-contracts.ts';
import { chatRunOf } from './phone-chat/chat-run.ts';
import { isPieceStart } from './text-reads.ts';

const READS = ['fs_stat', 'fs_search', 'fs_read'];

type ReadArgs = EntryTypes<typeof filesystemContracts>['fs.read']['args'];
type Files = Pick<VirtualFileSystem, 'stat' | 'read' | 'snapshotFile'>;
type Chat = Late<Pick<ChatService, 'attachments'>>;

/** Lets the chat read what the user attached to it: that was their answer where reading is at Ask. Off still refuses. */
export function withAttachedReads(tools: Map<string, HostTool>, chat: Chat, files: Files): Map<string, HostTool> {
  return new Map(
    [...tools].map(([name, { tool, ...host }]) => {
      if (!READS.includes(name)) return [name, { tool, ...host }];
      const execute: typeof tool.execute = (callId, args, onUpdate, context, ...rest) => {
        const { interactions } = context;
        const isGiven = interactions && isAttached(args.path, context, chat) && isWhole(args, files);
        const approve = async () => 'approved' as const;
        const own = isGiven ? { ...context, interactions: { ...interactions, approve } } : context;
        return tool.execute(callId, args, onUpdate, own, ...rest);
      };
      return [name, { tool: { ...tool, execute }, ...host }];
    }),
  );
}

/** As bytes, or in small pieces, the private values of a text would pass unseen. */
function isWhole({ path, encoding, offset = 0, length }: ReadArgs, files: Files): boolean {
  return encoding !== 'base64' && length === undefined && isPieceStart(path, offset, files);
}

/** A text that was pasted can end like a message with attachments, and name any other file. */
function isAttached(path: string, context: ToolContext, chat: Chat): boolean {
  const run = chatRunOf(context);
  if (!run || !path.startsWith(`${ATTACHMENTS_FOLDER}/`)) return false; // the disk refuses a path with `..`
  const attached = chat.current?.attachments(parseWorkspaceKey(run.workspaceKey).item) ?? [];
  return attached.some((it) => it.path === path);
}
