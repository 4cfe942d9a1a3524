/*
 * Shows one attached file in a modal: the image, else the beginning of its text, else a page icon,
 * with its facts below. The file comes in from the parent, so a check that ends while the dialog
 * is open shows up here. The dialog changes no attachment itself; closing and removing go back to
 * the parent as callbacks.
 */
import { File, Image, Shield, X } from 'lucide-react';
import { useState } from 'react';
import { Button, IconButton, Modal } from '../../kit/index.ts';
import { ScrollingText } from '../tools/recorded-text.tsx';
import { ATTACHMENT_KIND_LABELS, type AttachmentItem, formatByteSize } from './attached-files.ts';
import { AttachmentPageIcon } from './attachment-page-icon.tsx';
import { ImageCheckBadge } from './image-check-badge.tsx';

interface AttachmentPreviewProps {
  file: AttachmentItem;
  onRemove(path: string): void;
  onClose(): void;
}

export function AttachmentPreviewDialog({ file, onRemove, onClose }: AttachmentPreviewProps) {
  const { name, path, size, kind, preview, excerpt, check } = file;
  // Empty until the image has loaded, and for every other kind; the line of facts leaves empty
  // parts out.
  const [dimensions, setDimensions] = useState('');
  const kindLabel = ATTACHMENT_KIND_LABELS[kind];
  // The last extension wins: "notes.v2.md" gives "MD", while "README" has no dot and falls back to
  // the label of its kind.
  const type = name.includes('.') ? name.slice(name.lastIndexOf('.') + 1).toUpperCase() : kindLabel;
  return (
    <Modal aria-label={name} panelClassName="dialog dialog-wide" onClose={onClose}>
      <header className="preview-head">
        <span className="tile">{kind === 'image' ? <Image /> : <File />}</span>
        <span className="row-text">
          <b className="row-title ellipsis" title={name}>
            {name}
          </b>
          <span className="row-line">{kindLabel} · Attached to this message</span>
        </span>
        <IconButton label="Close" icon={<X />} onClick={onClose} />
      </header>
      {kind === 'image' && preview ? (
        <img
          className="preview-image"
          src={preview}
          alt={name}
          onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
            setDimensions(`${naturalWidth} × ${naturalHeight}`)
          }
        />
      ) : excerpt ? (
        <ScrollingText className="preview-text" aria-label={name}>
          {excerpt}
        </ScrollingText>
      ) : (
        <div className="preview-page">
          <AttachmentPageIcon size={64} />
        </div>
      )}
      <p className="preview-facts">
        {[type, dimensions, formatByteSize(size)].filter(Boolean).join(' · ')}
        {check && <ImageCheckBadge name={name} path={path} check={check} />}
      </p>
      <p className="preview-facts">
        <Shield />
        Names and addresses in this file are hidden before sending
      </p>
      <footer>
        <Button
          onClick={() => {
            // Closing clears the path that the composer keeps. If it stayed, an undo of the
            // removal would open this dialog again.
            onClose();
            onRemove(path);
          }}
        >
          Remove from message
        </Button>
        <Button variant="primary" onClick={onClose}>
          Done
        </Button>
      </footer>
    </Modal>
  );
}
