/*
 * Renders attached files as buttons, each with an icon and a short type label, that open the file
 * in the workspace pane.
 */
import { File, Image } from 'lucide-react';
import type { AttachedFile } from '../../src/shared/chat/attachments.ts';
import { showWorkspace } from '../shell/layout-store.ts';
import { showInPane } from '../workspace/pane-stores.ts';
import { PrivateText } from './private-text.tsx';

/**
 * Looks only at the end of the name, in either case: photo.JPG gets the image icon, photo.png.txt
 * the plain file icon.
 */
const IMAGE_FILE_PATTERN = /\.(?:png|jpe?g|gif|webp|heic|svg)$/i;

export function UserAttachments({ files, workspaceKey }: { files: AttachedFile[]; workspaceKey: string }) {
  function open(path: string) {
    showInPane(workspaceKey, { view: 'file', path });
    showWorkspace(workspaceKey);
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: the files are no fields of a form
    <div role="group" aria-label="Attached files" className="file-chips">
      {files.map(({ name, path }) => (
        <button key={path} type="button" className="file-chip" title={path} onClick={() => open(path)}>
          {IMAGE_FILE_PATTERN.test(name) ? <Image /> : <File />}
          <span className="ellipsis">
            <PrivateText text={name} />
          </span>
          <small>{fileKind(name)}</small>
        </button>
      ))}
    </div>
  );
}

/**
 * Takes what follows the last dot, so archive.tar.gz gives GZ, .env gives ENV and README, without
 * a dot, gives File.
 */
function fileKind(name: string): string {
  return name.includes('.') ? name.slice(name.lastIndexOf('.') + 1).toUpperCase() : 'File';
}
