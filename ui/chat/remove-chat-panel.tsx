/*
 * Asks for confirmation before a chat is removed, and looks after the focus meanwhile. The caller
 * decides when the panel goes: through `onKeep`, or once `onRemove` has succeeded.
 */
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react';
import { failureText } from '../bridge/failure-text.ts';
import { Button } from '../kit/index.ts';
import { focusMessageField } from './focus-message-field.ts';

/** Asks before a chat is removed. A failure leaves the question open. */
export function RemoveChatPanel({ onKeep, onRemove }: { onKeep(): void; onRemove(): Promise<void> }) {
  const [isRemoving, setRemoving] = useState(false);
  const [error, setError] = useState('');
  const panel = useRef<HTMLElement>(null);
  const keepButton = useRef<HTMLButtonElement>(null);

  // The active element has to be read before the button takes the focus. On leaving, the focus
  // returns there only if it is still inside the panel.
  useLayoutEffect(() => {
    const before = document.activeElement;
    const { current: element } = panel;
    keepButton.current?.focus();
    return () => {
      if (before instanceof HTMLElement && element?.contains(document.activeElement)) before.focus();
    };
  }, []);

  // Only a failure sets `isRemoving` back. After a success the buttons stay disabled until the
  // panel is gone, so the removal cannot be started twice.
  async function remove() {
    setRemoving(true);
    setError('');
    try {
      await onRemove();
      focusMessageField(); // the button that asked for this goes with the chat
    } catch (failure) {
      setError(failureText(failure, 'The chat could not be removed.'));
      setRemoving(false);
    }
  }

  function keepOnEscape(event: KeyboardEvent) {
    // While the removal runs, Escape does not close the panel. Otherwise the key stops here, so
    // handlers of outer components do not act on it too.
    if (event.key !== 'Escape' || isRemoving) return;
    event.stopPropagation();
    onKeep();
  }

  return (
    <section ref={panel} className="remove-chat" aria-label="Remove chat" onKeyDown={keepOnEscape}>
      <h3>Remove this chat?</h3>
      <p className="small muted">Removing it cannot be undone.</p>
      {error && (
        <p className="field-error" role="alert">
          {error}
        </p>
      )}
      <footer className="buttons">
        <Button ref={keepButton} size="sm" disabled={isRemoving} onClick={onKeep}>
          Keep chat
        </Button>
        <Button variant="danger" size="sm" disabled={isRemoving} onClick={remove}>
          {isRemoving ? 'Removing…' : 'Remove'}
        </Button>
      </footer>
    </section>
  );
}
