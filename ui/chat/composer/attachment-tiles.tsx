/*
 * Draws the files of a message as two rows of tiles, each row left out when it has nothing to
 * show. No state is held here: the parent hands in finished and pending files and gets back the
 * path of the tile that was clicked. A pasted text offers its way back into the field, and any
 * other finished file opens a preview. A pending file has no path yet, so its tile has a spinner
 * and no buttons.
 */
import { ClipboardPaste, X } from 'lucide-react';
import { Spinner } from '../../kit/index.ts';
import { ATTACHMENT_KIND_LABELS, type AttachmentItem } from './attached-files.ts';
import { AttachmentPageIcon } from './attachment-page-icon.tsx';
import type { PendingAttachment } from './attachment-tray.ts';
import { ImageCheckBadge } from './image-check-badge.tsx';

interface AttachmentTilesProps {
  attachments: AttachmentItem[];
  /**
   * Known by id and name alone. A pasted text therefore waits in the second row, too, and moves to
   * the first once it is copied.
   */
  adding: PendingAttachment[];
  /**
   * Called for files that were not pasted; a pasted text has no preview button.
   */
  onOpen(path: string): void;
  onRemove(path: string): void;
  /** Puts a pasted text back into the field. */
  onShowText(path: string): void;
}

/** The files of the message: pasted texts first, then the others with those that are still copied. */
export function AttachmentTiles({ attachments, adding, onOpen, onRemove, onShowText }: AttachmentTilesProps) {
  // Tested by the pasted field and not by the kind, since a text file that the user picked belongs
  // with the others.
  const pasted = attachments.filter((it) => it.pasted);
  const others = attachments.filter((it) => !it.pasted);
  return (
    <>
      {pasted.length > 0 && (
        <div className="composer-sources">
          {pasted.map(({ name, path }) => (
            <div key={path} className="attachment">
              <span className="thumbnail">
                <ClipboardPaste />
              </span>
              <span className="attachment-text">
                <b className="ellipsis" title={name}>
                  {name.replace(/\.txt$/, '')}
                </b>
                <button type="button" className="button-link" onClick={() => onShowText(path)}>
                  Show in text field
                </button>
              </span>
              <RemoveButton name={name} onClick={() => onRemove(path)} />
            </div>
          ))}
        </div>
      )}
      {(others.length > 0 || adding.length > 0) && (
        <div className="composer-sources">
          {others.map((item) => (
            <div key={item.path} className="attachment">
              <button
                type="button"
                className="thumbnail"
                aria-label={`Preview ${item.name}`}
                title={`Preview ${item.name}`}
                onClick={() => onOpen(item.path)}
              >
                <Thumbnail {...item} />
              </button>
              <span className="attachment-text">
                <b className="ellipsis" title={item.name}>
                  {item.name}
                </b>
                <small>{ATTACHMENT_KIND_LABELS[item.kind]}</small>
                {item.check && <ImageCheckBadge name={item.name} path={item.path} check={item.check} />}
              </span>
              <RemoveButton name={item.name} onClick={() => onRemove(item.path)} />
            </div>
          ))}
          {adding.map(({ id, name }) => (
            <div key={id} className="attachment" role="status">
              <span className="thumbnail">
                <Spinner />
              </span>
              <span className="attachment-text">
                <b className="ellipsis">{name}</b>
                <small>Adding files…</small>
              </span>
            </div>
          ))}
        </div>
      )}
    </>
  );
}

/**
 * A preview address wins over an excerpt. A PDF has neither and gets the icon, and so does an
 * empty text file, whose excerpt is an empty string.
 */
function Thumbnail({ preview, excerpt }: AttachmentItem) {
  if (preview) return <img src={preview} alt="" />;
  // A picture of the text: too small to read, so it is not to be read out either.
  return excerpt ? <span className="excerpt" data-text={excerpt} /> : <AttachmentPageIcon size={20} />;
}

/**
 * The button shows nothing but an icon, so the label carries the name of the file and tells the
 * buttons of a row apart.
 */
export function RemoveButton({ name, onClick }: { name: string; onClick(): void }) {
  return (
    <button type="button" className="remove" aria-label={`Remove ${name}`} title={`Remove ${name}`} onClick={onClick}>
      <X />
    </button>
  );
}
