import { ChevronRight } from 'lucide-react';
import { memo, useState } from 'react';
import { splitAttachments } from '../../src/shared/chat/attachments.ts';
import type { MessageView, PendingInteraction } from '../../src/shared/sdk/index.ts';
import { chatWorkspaceKey } from '../../src/shared/workspace-contracts.ts';
import { Spinner } from '../kit/index.ts';
import { withoutCutPlaceholder } from './hidden-details.ts';
import { InteractionCard } from './interaction-card.tsx';
import { PrivateText } from './private-text.tsx';
import { validatedCitations } from './sources/citations.ts';
import { StepImage } from './step-image.tsx';
import { TinyMarkdown } from './tiny-markdown.tsx';
import { ToolRow } from './tool-row.tsx';
import type { FileChange } from './tools/file-changes.ts';
import { UserAttachments } from './user-attachments.tsx';

/** Up to so many tool calls are shown without a disclosure around them. */
const TOOL_ROW_COLLAPSE_COUNT = 3;

interface ChatMessageProps {
  message: MessageView;
  conversationId: string;
  /** Every request that waits for the user, also those of other messages. */
  pending: PendingInteraction[];
  /** The answer still grows. */
  working: boolean;
  /** By message id, ":" and row id. */
  changes: Map<string, FileChange>;
}

export const ChatMessage = memo(function ChatMessage(props: ChatMessageProps) {
  return props.message.role === 'user' ? <UserMessage {...props} /> : <Answer {...props} />;
});

function UserMessage({ message, conversationId }: ChatMessageProps) {
  const { text, files: sent } = splitAttachments(message.redactedText ?? message.text);
  const own = splitAttachments(message.text).files;
  const files = sent.map((file, index) => ({ ...file, path: own.at(index - sent.length)?.path ?? file.path }));
  const workspaceKey = chatWorkspaceKey(conversationId);
  return (
    <article className="message message-user" aria-label="You">
      {text && (
        <div className="bubble">
          <TinyMarkdown text={text} workspaceKey={workspaceKey} />
        </div>
      )}
      {files.length > 0 && <UserAttachments files={files} workspaceKey={workspaceKey} />}
      {message.redactedText !== undefined && <p className="message-note">Profile values replaced before sending</p>}
    </article>
  );
}

function Answer({ message, conversationId, pending, working, changes }: ChatMessageProps) {
  const { thinking, text, error } = message;
  const requests = interactionsOfMessage(message, pending);
  // The thread keeps its end in view, so a request that comes or goes can move all others.
  const place = requests.map(({ id }) => id).join();
  const shown = working ? withoutCutPlaceholder : (whole: string) => whole;
  return (
    <article className="message" aria-label="Zivra">
      {thinking && (
        <details className="thinking">
          <summary>
            <ChevronRight className="turn" />
            {working ? 'Thinking…' : 'Thinking'}
          </summary>
          <p className="thinking-text">
            <PrivateText text={shown(thinking)} />
          </p>
        </details>
      )}
      <ToolCalls {...{ message, conversationId, changes }} goOn={working && !text} />
      {text && (
        <div className={working ? 'answer answer-growing' : 'answer'}>
          <TinyMarkdown
            text={shown(text)}
            citations={validatedCitations(message)}
            workspaceKey={chatWorkspaceKey(conversationId)}
          />
        </div>
      )}
      {working && !text && (
        <p className="message-working" role="status">
          <Spinner />
          Working…
        </p>
      )}
      {requests.map((interaction) => (
        <InteractionCard key={interaction.id} interaction={interaction} place={place} />
      ))}
      {error && <p className="message-error">{error}</p>}
    </article>
  );
}

function ToolCalls({
  message: { id, tools, images = [] },
  conversationId,
  changes,
  goOn,
}: Pick<ChatMessageProps, 'message' | 'conversationId' | 'changes'> & { goOn: boolean }) {
  const [choice, setChoice] = useState<boolean | null>(null);
  if (tools.length === 0) return null;
  const isFolding = tools.length > TOOL_ROW_COLLAPSE_COUNT;
  // Between two calls none is running: the list must not close and open again each time.
  const isBusy = goOn || tools.some(({ state }) => state === 'running' || state === 'waiting');
  const isOpen = !isFolding || (choice ?? isBusy);
  // Always the same elements, or an opened call would close as soon as there are enough to fold.
  return (
    <details
      className={isFolding ? 'tools' : undefined}
      open={isOpen}
      onToggle={({ target, currentTarget }) => {
        // The user's doing, not ours. Whoever opens a call wants to read it, also when the last one is done.
        if (target !== currentTarget || currentTarget.open !== isOpen) setChoice(currentTarget.open);
      }}
    >
      <summary hidden={!isFolding}>
        <ChevronRight className="turn" />
        {tools.length} tool calls
      </summary>
      <div className="tool-list">
        {tools.map((row) => (
          <div key={row.id}>
            <ToolRow row={row} conversationId={conversationId} fileChange={changes.get(`${id}:${row.id}`)} />
            {images
              .filter(({ tool }) => tool === row.id)
              .map((image) => (
                <StepImage key={image.id} conversationId={conversationId} image={image} />
              ))}
          </div>
        ))}
      </div>
    </details>
  );
}

function interactionsOfMessage({ interactionIds }: MessageView, pending: PendingInteraction[]): PendingInteraction[] {
  return interactionIds.flatMap((id) => pending.filter((interaction) => interaction.id === id));
}
