/** Where the virtual disk keeps the copies of attached files, each in a folder of its own. */
export const ATTACHMENTS_FOLDER = '/references/attachments';

/** The name there of a copy that is written in pieces, until it is whole. */
export const UNFINISHED_COPY = 'unfinished copy';

/**
 * Whether a write there is a piece of such a copy. Any other write to a copied file is a change by somebody, for which
 * the copy is kept when the disk is full.
 */
export function isUnfinishedCopy(path: string): boolean {
  return path.startsWith(`${ATTACHMENTS_FOLDER}/`) && path.endsWith(`/${UNFINISHED_COPY}`);
}

/** A file on the virtual disk that a message carries. */
export interface AttachedFile {
  name: string;
  path: string;
}

const PREFIX = 'Attached file: ';
const SEPARATOR = ' at ';

/** The line that attaches a file. Such lines stand at the very end of a message. */
export function attachmentLine(file: AttachedFile): string {
  return `${PREFIX}${file.name}${SEPARATOR}${file.path}`;
}

/** Takes the attachment lines off the end of a message. A text without any stays as it is. */
export function splitAttachments(text: string): { text: string; files: AttachedFile[] } {
  const lines = text.split('\n');
  const files: AttachedFile[] = [];
  while (lines.length > 0) {
    const file = parseAttachmentLine(lines.at(-1)!);
    if (!file) break;
    files.push(file);
    lines.pop();
  }
  if (files.length === 0) return { text, files };
  return { text: lines.join('\n').trim(), files: files.reverse() };
}

function parseAttachmentLine(line: string): AttachedFile | null {
  if (!line.startsWith(PREFIX)) return null;
  const rest = line.slice(PREFIX.length);
  const end = rest.indexOf(`${SEPARATOR}/`);
  if (end < 1) return null;
  const name = rest.slice(0, end);
  const path = rest.slice(end + SEPARATOR.length);
  return !name.includes('/') && path.endsWith(`/${name}`) ? { name, path } : null;
}
