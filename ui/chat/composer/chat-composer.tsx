/*
 * Lets the user write one message, gather its files and sources, and send it or stop the answer.
 * Text, chips, files and sending status live in stores of the message, so they outlast this
 * component; the open dialog, the source picker and the drag are local state. Paste, drop and the
 * file chooser feed the tray, whose copies and checks hold back sending until they end. A send
 * composes text, chips and files into one message and, once it succeeded, takes out just what went
 * with it. While a question waits, Enter moves the text there instead.
 */
import { ArrowUp, Plus, Square, X } from 'lucide-react';
import { AnimatePresence } from 'motion/react';
import { type ClipboardEvent, type DragEvent, type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { useNavigate } from 'react-router';
import { useStore } from 'zustand';
import type { ThinkingLevel } from '../../../src/shared/models/thinking-levels.ts';
import type { ChatModelList, ConversationView } from '../../../src/shared/sdk/index.ts';
import { chatWorkspaceKey } from '../../../src/shared/workspace-contracts.ts';
import { Button, IconButton, ignoreDoubleClick, Toast, useIgnoreEarlyClick } from '../../kit/index.ts';
import { addToAnswer } from '../../shell/activity/index.ts';
import { TOO_LARGE_TO_COPY } from '../../workspace/copy-file.ts';
import { clearFileDraft, WorkspaceFileSelection } from '../../workspace/pane-stores.ts';
import { isConversationBusy } from '../conversations.ts';
import { focusAnswerField, focusMessageField } from '../focus-message-field.ts';
import type { UnsentMessage } from '../unsent-messages.ts';
import { AttachmentPreviewDialog } from './attachment-preview-dialog.tsx';
import { AttachmentTiles } from './attachment-tiles.tsx';
import { imageCheckNotice } from './image-check.ts';
import { type Account, pickModel } from './model-choice.ts';
import { ModelEffortPicker } from './model-effort-picker.tsx';
import { PrivacyLine } from './privacy-line.tsx';
import { addChip, chipKey, composeMessage, type SourceChip } from './source-chips.ts';
import { SourceChips } from './source-chips-row.tsx';
import { SourcePicker } from './source-picker.tsx';
import { useOfferedTabs } from './use-offered-tabs.ts';

export interface ChatComposerProps {
  /** None for a chat that has not been sent yet. */
  view: ConversationView | undefined;
  /** None until they are known. */
  models: ChatModelList | undefined;
  /** The model that the user picked for this chat. */
  pick: string | undefined;
  onPick(ref: string): void;
  onReplace(connectionId: string, added: Account): void;
  effort: ThinkingLevel;
  onEffort(level: ThinkingLevel): void;
  /** The messages of the chat as the AI got them. */
  hiddenTexts: string[];
  /** The chat is gone. */
  disabled: boolean;
  /** The question in the thread that waits for an answer. */
  question: string | undefined;
  /**
   * Holds the stores for text, chips, status and files, and the sender that submits them.
   */
  message: UnsentMessage;
  onStop(): void;
}

/** The box in which the user writes a message. A chat has one of its own; the message outlives it. */
export function ChatComposer(props: ChatComposerProps) {
  const { view, models, disabled, question, message, onStop } = props;
  const field = useRef<HTMLTextAreaElement>(null);
  const chooser = useRef<HTMLInputElement>(null);
  const navigate = useNavigate();
  const text = useStore(message.text);
  // A string replaces the old state in zustand, so no replace flag is needed here.
  const setText = message.text.setState;
  const status = useStore(message.status);
  useFileQuestion(view, message);
  const chips = useStore(message.chips);
  // The flag true replaces the state. Without it zustand would merge the array into a plain
  // object, and the array methods would be gone.
  const setChips = (change: (now: SourceChip[]) => SourceChip[]) => message.chips.setState(change, true);
  const [isPickingSource, setIsPickingSource] = useState(false);
  // The path and not the item, so that the dialog gets the latest item, for example with its check
  // result.
  const [openedPath, setOpenedPath] = useState<string | null>(null);
  const [isDragging, setIsDragging] = useState(false);
  const { tray } = message;
  const { list, adding, failed, tooLarge, toast } = useStore(tray.state);
  const { items } = list;
  const tabs = useOfferedTabs(view?.id);

  const isBusy = view !== undefined && isConversationBusy(view);
  // Stays true once an answer has run while this composer is mounted. It tells the send button
  // that Stop may have stood in its place.
  const [hasAnswered, setHasAnswered] = useState(isBusy);
  // Set during render, so React renders again at once; the second condition keeps this from
  // looping.
  if (isBusy && !hasAnswered) setHasAnswered(true);
  // False while the models are still unknown, so the offer to connect an account does not flash up
  // before they arrive.
  const hasNoModels = models?.connections.length === 0;
  // A message waits for copies and image checks, since a file without a path is not in the items
  // yet and would be left behind.
  const isTrayBusy = adding.length > 0 || items.some(({ check }) => check?.state === 'checking');
  const isBlocked = disabled || isBusy || hasNoModels || status.sending || isTrayBusy;
  // A chip or a file is enough for a message; text is not required.
  const isEmpty = !text.trim() && chips.length === 0 && items.length === 0;
  // Undefined as soon as the file leaves the list, which takes the dialog away as well.
  const opened = items.find(({ path }) => path === openedPath);
  // Files without a check add an empty array, which flatMap drops, so the notice is built from
  // real results.
  const notice = imageCheckNotice(items.flatMap(({ check }) => check ?? []));

  useEffect(() => {
    field.current?.focus();
    // A negative position wraps to a huge unsigned number, which the browser cuts down to the end
    // of the text.
    field.current?.setSelectionRange(-1, -1); // whoever comes back writes on
  }, []);

  async function send() {
    // Enter comes here without passing the disabled button, so the block is tested again.
    if (isBlocked) return;
    field.current?.focus(); // the button is about to change
    const sent = text.trim();
    // Any result but "sent" keeps text, chips and files for another try. The names chips and items
    // still mean those of the render in which the send began, even after the wait.
    if ((await message.sender.submit(composeMessage(sent, chips, items))) !== 'sent') return;
    // What was written or added meanwhile stays for the next message.
    setText((now) => (now.trim() === sent ? '' : now));
    // Compared by identity with the chips that were sent, so one added during the wait stays.
    setChips((now) => now.filter((chip) => !chips.includes(chip)));
    // This also forgets the undo of a file that was removed during the wait, as it has gone out
    // with the message.
    tray.clearSent(items.map(({ path }) => path));
  }

  function onKeyDown(event: KeyboardEvent) {
    // Shift+Enter makes a new line, and an Enter during composition confirms a word of an input
    // method; both are left to the browser.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    // Comes before the choice below, so Enter adds no line break even when sending is blocked.
    event.preventDefault();
    if (question) answer(question);
    else void send();
  }

  /** What is written here would go to the AI as it is, once the question has closed. */
  function answer(interactionId: string) {
    // The text moves as it was typed, not trimmed. Chips and files stay here for the next message.
    addToAnswer(interactionId, text);
    setText('');
    focusAnswerField();
  }

  function onPaste(event: ClipboardEvent) {
    const { files } = event.clipboardData;
    const pasted = event.clipboardData.getData('text/plain');
    const isFile = !pasted && files.length > 0; // copied cells of a table are a picture, too
    if (isFile) void tray.add(files);
    // For a file the tray's paste is not called. A text of 2001 characters becomes a file and the
    // browser's own paste is stopped; one of 2000 makes the tray return false and lands in the
    // field as usual.
    if (isFile || tray.paste(pasted)) event.preventDefault();
  }

  /** The button that had the focus goes with the file, the chip or the toast. */
  function removeFile(path: string) {
    tray.remove(path);
    field.current?.focus();
  }

  function restoreFile() {
    tray.restore();
    field.current?.focus();
  }

  function removeChip(key: string) {
    setChips((now) => now.filter((it) => chipKey(it) !== key));
    field.current?.focus();
  }

  // Taking the text drops its file without an undo. The full pasted text goes to the end of the
  // field, on a line of its own.
  function showText(path: string) {
    const pasted = tray.takeText(path);
    // The file may have gone or may not have been pasted; the field is then left as it is.
    if (pasted === undefined) return;
    setText((now) => withLine(now, pasted));
    field.current?.focus();
  }

  // Dragged text has no "Files" type and keeps the browser's own handling. The types can be read
  // during the drag, the files themselves not before the drop.
  const takesDrag = ({ dataTransfer }: DragEvent) => !disabled && dataTransfer.types.includes('Files');

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: files can also be chosen
    <div
      className="composer"
      onMouseDown={(event) => {
        // A second click finds another button in this place, or one that is off. Who types on would type into nothing.
        if ((event.target as Element).matches('.send, .send *, .composer-actions')) event.preventDefault();
      }}
      onDragEnter={(event) => {
        if (!takesDrag(event)) return;
        event.preventDefault();
        setIsDragging(true);
      }}
      onDragOver={(event) => {
        if (!takesDrag(event)) return;
        // A browser allows a drop just where dragover was cancelled; without this the drop handler
        // would not run.
        event.preventDefault();
        event.dataTransfer.dropEffect = 'copy';
      }}
      onDragLeave={(event) => {
        // The event also fires when the pointer moves onto a child. The related target is then
        // inside the box, and the drop zone stays. Outside the window it is null, which counts as
        // having left.
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setIsDragging(false);
      }}
      onDrop={(event) => {
        if (!takesDrag(event)) return;
        // Otherwise the browser would handle the dropped file itself, for example by opening it in
        // place of the app.
        event.preventDefault();
        setIsDragging(false);
        void tray.add(event.dataTransfer.files);
      }}
    >
      <div className="composer-box">
        {isDragging && (
          <div className="drop-zone">
            <b>Drop files to add them</b>
            <small>Names and addresses in files are hidden from the AI</small>
          </div>
        )}
        <AttachmentTiles
          attachments={items}
          adding={adding}
          onOpen={setOpenedPath}
          onRemove={removeFile}
          onShowText={showText}
        />
        <SourceChips chips={chips} onRemove={removeChip} />
        <textarea
          ref={field}
          rows={1}
          aria-label="Message"
          placeholder="Ask me anything"
          disabled={disabled}
          value={text}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={onKeyDown}
          onPaste={onPaste}
        />
        <div className="composer-actions">
          <div className="composer-anchor">
            <IconButton
              label={isPickingSource ? 'Close sources' : 'Add a source'}
              aria-haspopup="dialog"
              aria-expanded={isPickingSource}
              disabled={disabled}
              icon={isPickingSource ? <X /> : <Plus />}
              onClick={() => setIsPickingSource(!isPickingSource)}
            />
            {isPickingSource && (
              <SourcePicker
                tabs={tabs}
                chips={chips}
                onFiles={() => chooser.current?.click()}
                onChip={(chip) => setChips((now) => addChip(now, chip))}
                onClose={() => setIsPickingSource(false)}
              />
            )}
          </div>
          <input
            ref={chooser}
            type="file"
            multiple
            hidden
            aria-label="Add photos and files"
            onChange={({ target }) => {
              // The tray copies the list of files before its first wait, so the input can be
              // emptied on the next line.
              void tray.add(target.files ?? []);
              target.value = ''; // the same file can be chosen again
            }}
          />
          <span className="space" />
          {hasNoModels && (
            <Button variant="ghost" size="sm" onClick={() => navigate('/access')}>
              Connect an AI account.
            </Button>
          )}
          {models && !hasNoModels && (
            <ModelEffortPicker
              models={models}
              model={pickModel(props.pick, view?.model, models) ?? null}
              effort={props.effort}
              onPick={props.onPick}
              onReplace={props.onReplace}
              onEffort={props.onEffort}
            />
          )}
          {isBusy ? (
            <button
              type="button"
              className="button send stop"
              aria-label="Stop"
              title="Stop"
              onClickCapture={ignoreDoubleClick} // the first click sent the message
              onClick={() => {
                field.current?.focus(); // the button is about to change
                onStop();
              }}
            >
              <Square />
            </button>
          ) : (
            <SendButton disabled={isBlocked || isEmpty} replacesStop={hasAnswered} onClick={send} />
          )}
        </div>
        {notice && <p className="composer-notice">{notice}</p>}
      </div>
      {items.some(({ pasted }) => pasted) && (
        <p className="composer-bar muted">Long pasted text is attached as a text file. Nothing is cut.</p>
      )}
      {tooLarge.length > 0 && (
        <div className="composer-bar failure" role="alert">
          <span>
            {tooLarge.join(', ')}: {TOO_LARGE_TO_COPY}
          </span>
          <Button variant="ghost" size="sm" onClick={() => tray.dismissTooLarge()}>
            Dismiss
          </Button>
        </div>
      )}
      {failed.length > 0 && (
        <div className="composer-bar failure" role="alert">
          <span>The file could not be added. It may be open in another app.</span>
          <Button size="sm" disabled={adding.length > 0} onClick={() => tray.retry()}>
            Try again
          </Button>
          <Button variant="ghost" size="sm" onClick={() => tray.dismissError()}>
            Dismiss
          </Button>
        </div>
      )}
      {status.error && (
        <div className="composer-bar failure" role="alert">
          <span>{status.error}</span>
          {!hasNoModels && !isEmpty && (
            <Button size="sm" disabled={isBlocked} onClick={send}>
              Try again
            </Button>
          )}
        </div>
      )}
      <PrivacyLine texts={props.hiddenTexts} />
      <AnimatePresence>
        {opened && <AttachmentPreviewDialog file={opened} onRemove={removeFile} onClose={() => setOpenedPath(null)} />}
      </AnimatePresence>
      <Toast
        visible={toast !== null}
        id={String(toast?.id)}
        message={toast?.message}
        tone="dark"
        duration={5000}
        action={{ label: 'Undo', onAction: restoreFile }}
        ondismiss={() => tray.dismissToast()}
      />
    </div>
  );
}

interface SendButtonProps {
  disabled: boolean;
  /** Whether Stop stood in this place before. */
  replacesStop: boolean;
  /**
   * Runs after the capture handler on the same button, which gets the click first.
   */
  onClick(): void;
}

function SendButton({ disabled, replacesStop, onClick }: SendButtonProps) {
  // Stop and this button are different components in one place, so this one mounts anew whenever
  // an answer ends.
  const ignoreEarlyClick = useIgnoreEarlyClick(); // meant for Stop, just as the answer ended
  return (
    <button
      type="button"
      className="button button-primary send"
      aria-label="Send message"
      title="Send message"
      disabled={disabled}
      onClickCapture={(event) => {
        ignoreDoubleClick(event); // the first click stopped the last answer
        // Without an earlier Stop, a quick click is really meant for sending and must count.
        if (replacesStop) ignoreEarlyClick(event);
      }}
      onClick={onClick}
    >
      <ArrowUp />
    </button>
  );
}

/** A question about a file that was asked in the workspace. It comes once, after what the user has written. */
function useFileQuestion(view: ConversationView | undefined, { text }: UnsentMessage): void {
  // All composers read the same draft, and each takes only one whose key belongs to its own chat;
  // a chat without a view takes none. Clearing the draft afterwards makes it come once, and the
  // endsWith test keeps a repeated run from adding it twice.
  const draft = useStore(WorkspaceFileSelection, (it) => it.draft);
  const isOwn = view !== undefined && draft?.key === chatWorkspaceKey(view.id);
  useEffect(() => {
    if (!isOwn) return;
    text.setState((now) => (now.endsWith(draft.text) ? now : withLine(now, draft.text)));
    clearFileDraft();
    focusMessageField();
  }, [isOwn, draft, text]);
}

/**
 * "Hi" and "Why?" give two lines; an empty text or one that already ends in a line break gets no
 * further break.
 */
const withLine = (text: string, line: string) => (text && !text.endsWith('\n') ? `${text}\n${line}` : text + line);
