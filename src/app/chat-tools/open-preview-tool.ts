/*
 * Adds a tool with which the chat's agent opens an app that is not installed in the chat's
 * workspace. It is built on `apps_preview`: that tool reviews the source at the given path and
 * revision, and its answer, read back from JSON, is what the previews open. A call checks the run
 * first, then claims the chat's browser, then reviews, then opens, so a call from another app or
 * outside a chat run ends before anything is claimed.
 */
import type { HostTool } from '../../capabilities/harness/index.ts';
import { CHAT_APP_ID } from '../../platform/chat/index.ts';
import { EntryError } from '../../platform/registry/index.ts';
import type { Late } from '../../shared/late.ts';
import type { AppSourceReview } from '../../shared/sdk/index.ts';
import { closed, IdText, text } from '../../shared/sdk/schemas.ts';
import type { ChatAppPreviews } from './chat-app-previews.ts';
import { jsonResult } from './json-result.ts';
import { chatRunOf } from './phone-chat/chat-run.ts';

/** Lets the agent try an app beside its chat before anybody installs it, if the tools can review the source of one. */
export function withPreviews(tools: Map<string, HostTool>, previews: Late<ChatAppPreviews>): Map<string, HostTool> {
  // Without `apps_preview` the same map comes back; otherwise it is a copy, and the map passed in
  // stays unchanged.
  const review = tools.get('apps_preview');
  return review ? new Map([...tools, ['apps_open_preview', openPreviewTool(review, previews)]]) : tools;
}

function openPreviewTool(review: HostTool, previews: Late<ChatAppPreviews>): HostTool {
  return {
    appId: CHAT_APP_ID,
    actions: ['fs.read', 'zivra.workspace'],
    tool: {
      name: 'apps_open_preview',
      label: 'Open app preview',
      description:
        'Run an exact VFS source revision as an interactive view in this Chat workspace, without installation. SDK actions are disabled. Returns resourceId. Use snapshot, screenshot, click and press_key on the selected preview. It expires with the source review.',
      parameters: closed({ path: text(2, 4_096), expectedRevision: IdText, view: IdText }),
      // `view` is split off because the review gets just the path and the revision; the view is
      // needed again for the opening.
      async execute(callId, { view, ...source }, onUpdate, context, invocation, options) {
        const run = chatRunOf(context);
        // `previews.current` is looked at in each call, so the tool can be built while it is still
        // empty.
        if (context.appId !== CHAT_APP_ID || !run || !previews.current) {
          throw new Error('App preview is unavailable in this run.');
        }
        if (!context.claimResource) throw new Error('This run cannot claim the Chat preview.');
        context.claimResource({ key: `chat-browser:${run.workspaceKey}` }); // as for the pages of the chat
        const { content } = await review.tool.execute(callId, source, onUpdate, context, invocation, options);
        const answer = content.find((part) => part.type === 'text');
        if (!answer) throw new Error('App review is unavailable.');
        const reviewed: AppSourceReview = JSON.parse(answer.text);
        const opening = previews.current.open(run.workspaceKey, reviewed, view, options.abortSignal);
        const { id, title } = await opening.catch((error) => {
          // Whoever writes the app has to hear why it does not start.
          throw error instanceof EntryError && error.userMessage
            ? new Error(error.userMessage, { cause: error })
            : error;
        });
        return jsonResult({ resourceId: id, title, expiresAt: reviewed.expiresAt });
      },
    },
  };
}
