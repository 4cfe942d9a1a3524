/*
 * Asks once more before all data is deleted, runs the deletion and then leads the user Home. The
 * outcome text is not shown here: deleteEverything puts it into its store, and this dialog uses
 * only the boolean.
 */
import { TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { Button, dialogPanelClass, Modal } from '../kit/index.ts';
import { deleteEverything } from './delete-everything.ts';

/** Time to read that all is gone. */
const HOME_DELAY_MS = 1_500;

export function DeleteEverythingDialog({ onClose }: { onClose(): void }) {
  const navigate = useNavigate();
  const [isDeleting, setDeleting] = useState(false);

  async function confirm() {
    setDeleting(true);
    const isDone = await deleteEverything();
    // Lowered before the result is looked at, so after a failure the dialog is still open with
    // both buttons usable for another try.
    setDeleting(false);
    if (!isDone) return;
    onClose();
    // The timer is not tied to the dialog, which onClose has just closed, so the move still
    // happens after it is gone.
    setTimeout(() => navigate('/'), HOME_DELAY_MS); // also under the first run, which ends there
  }

  // Names the dialog for assistive technology and serves as its visible heading. While the
  // deletion runs, the modal's own request to close is ignored, just as Cancel is disabled.
  const title = 'Delete all data?';
  return (
    <Modal aria-label={title} panelClassName={dialogPanelClass} onClose={() => !isDeleting && onClose()}>
      <div className="dialog-ask">
        <span className="tile round tone-red">
          <TriangleAlert />
        </span>
        <div>
          <h3>{title}</h3>
          <p className="small muted">
            This will permanently delete all your profiles, jobs, applications, and settings. This action cannot be
            undone.
          </p>
        </div>
      </div>
      <footer>
        <Button disabled={isDeleting} onClick={onClose}>
          Cancel
        </Button>
        <Button variant="danger" disabled={isDeleting} onClick={confirm}>
          {isDeleting ? 'Deleting...' : 'Delete Everything'}
        </Button>
      </footer>
    </Modal>
  );
}
