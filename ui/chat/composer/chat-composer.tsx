import { ArrowUp, Square } from 'lucide-react';
import { useState } from 'react';
import type { ThinkingLevel } from '../../../src/shared/models/thinking-levels.ts';
import type { ChatModelList, ConversationView } from '../../../src/shared/sdk/index.ts';
import { isConversationBusy } from '../conversations.ts';
import type { MessageSender, SendStatus } from '../message-sender.ts';

export interface ChatComposerProps {
  /** None for a chat that has not been sent yet. */
  view: ConversationView | undefined;
  /** None until they are known. */
  models: ChatModelList | undefined;
  /** The model that the user picked for this chat. */
  pick: string | undefined;
  onPick(ref: string): void;
  effort: ThinkingLevel;
  onEffort(level: ThinkingLevel): void;
  /** The messages of the chat as the AI got them. */
  hiddenTexts: string[];
  /** The chat is gone. */
  disabled: boolean;
  sender: MessageSender;
  status: SendStatus;
  onStop(): void;
}

/** The box in which the user writes a message. */
export function ChatComposer({ view, disabled, sender, status, onStop }: ChatComposerProps) {
  const [text, setText] = useState('');
  const isBusy = view !== undefined && isConversationBusy(view);

  async function send() {
    if ((await sender.submit(text)) === 'sent') setText('');
  }

  return (
    <div className="composer">
      <div className="composer-box">
        <textarea
          rows={1}
          aria-label="Message"
          placeholder="Ask me anything"
          disabled={disabled}
          value={text}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={(event) => {
            if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
            event.preventDefault();
            void send();
          }}
        />
        <div className="composer-actions">
          <span className="space" />
          {isBusy ? (
            <button type="button" className="button send stop" aria-label="Stop" title="Stop" onClick={onStop}>
              <Square />
            </button>
          ) : (
            <button
              type="button"
              className="button button-primary send"
              aria-label="Send message"
              title="Send message"
              disabled={disabled || status.sending || !text.trim()}
              onClick={send}
            >
              <ArrowUp />
            </button>
          )}
        </div>
      </div>
      {status.error && (
        <p className="field-error" role="alert">
          {status.error}
        </p>
      )}
    </div>
  );
}
