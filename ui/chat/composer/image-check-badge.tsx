/*
 * Shows how the check of one image stands, as a line of text with a spinner while it runs and a
 * button once it has succeeded. The wording and tone come from imageCheckLabel, and the tone alone
 * decides between the button and plain text. A press on the button asks the platform for the
 * checked copy by its path and keeps the answer in local state, which opens the modal.
 */
import { Shield } from 'lucide-react';
import { AnimatePresence } from 'motion/react';
import { useState } from 'react';
import type { ImageCheckResult } from '../../../src/shared/platform-contracts/image-check.ts';
import { callPlatform } from '../../bridge/calls.ts';
import { Button, Modal, Spinner } from '../../kit/index.ts';
import { imageCheckLabel } from './image-check.ts';

/** What the check of an image found, and for a checked one the copy that the AI gets. */
export function ImageCheckBadge({ name, path, check }: { name: string; path: string; check: ImageCheckResult }) {
  const { text, tone, note } = imageCheckLabel(check);
  // Holds the copy as a data URL and also keeps the modal open: null closes it, and the next press
  // fetches the copy again.
  const [copy, setCopy] = useState<string | null>(null);
  const [hasFailed, setHasFailed] = useState(false);

  async function showCopy() {
    // Takes away the alert of an earlier try, so that it does not stay beside a copy that now
    // opens.
    setHasFailed(false);
    try {
      const { data, mimeType } = await callPlatform('imageCheck.preview', { path });
      // The data goes in as it comes, so it must be base64 already.
      setCopy(`data:${mimeType};base64,${data}`);
    } catch {
      setHasFailed(true);
    }
  }

  return (
    <span className="image-check">
      {tone === 'ok' ? (
        <button type="button" className="button-link" title="See what the AI gets" onClick={showCopy}>
          <Shield />
          {text}
        </button>
      ) : (
        <span>
          {tone === 'checking' && <Spinner />}
          {text}
        </span>
      )}
      {note && <small>{note}</small>}
      {hasFailed && (
        <small className="failure" role="alert">
          The checked copy could not open.
        </small>
      )}
      <AnimatePresence>
        {copy && (
          <Modal
            aria-label={`Checked copy of ${name}`}
            panelClassName="dialog dialog-wide"
            onClose={() => setCopy(null)}
          >
            <h3 className="ellipsis">{name}</h3>
            <img className="preview-image" src={copy} alt={`Checked copy of ${name}`} />
            <p className="small muted">This copy goes to the AI. Black bars cover private details.</p>
            <footer>
              <Button variant="primary" onClick={() => setCopy(null)}>
                Done
              </Button>
            </footer>
          </Modal>
        )}
      </AnimatePresence>
    </span>
  );
}
