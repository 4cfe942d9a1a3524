/*
 * Asks a yes or no question in a `Modal`. It keeps no state: both answers only call back, and the
 * owner has to take the dialog away. Escape counts as cancelling.
 */
import { QuestionMark, Trash2 } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from './button.tsx';
import { classNames, dialogPanelClass } from './classes.ts';
import { Modal } from './modal.tsx';

export function ConfirmDialog({
  title,
  label = title,
  message,
  confirmLabel = 'Confirm',
  cancelLabel = 'Cancel',
  destructive = false,
  onconfirm,
  oncancel,
}: {
  title: string;
  /** What the dialog is called where it is read out. */
  label?: string;
  message: ReactNode;
  confirmLabel?: string;
  cancelLabel?: string;
  /**
   * Changes the icon, its tone and the confirm button, but not what happens.
   */
  destructive?: boolean;
  onconfirm(): void;
  oncancel(): void;
}) {
  // Cancel stands before confirm, and the modal focuses its first control, so Enter cancels unless
  // the message holds a control itself.
  return (
    <Modal aria-label={label} panelClassName={dialogPanelClass} onClose={oncancel}>
      <div className="dialog-ask">
        <span className={classNames('tile round', destructive ? 'tone-red' : 'tone-accent')}>
          {destructive ? <Trash2 /> : <QuestionMark />}
        </span>
        <div>
          <h3>{title}</h3>
          <p className="small muted">{message}</p>
        </div>
      </div>
      <footer>
        <Button onClick={oncancel}>{cancelLabel}</Button>
        <Button variant={destructive ? 'danger' : 'primary'} onClick={onconfirm}>
          {confirmLabel}
        </Button>
      </footer>
    </Modal>
  );
}
