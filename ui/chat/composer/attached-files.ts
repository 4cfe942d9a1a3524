import type { ImageCheckResult } from '../../../src/shared/platform-contracts/image-check.ts';

export type AttachmentKind = 'image' | 'pdf' | 'text' | 'file';

export const ATTACHMENT_KIND_LABELS: Record<AttachmentKind, string> = {
  image: 'Image',
  text: 'Text file',
  pdf: 'PDF',
  file: 'File',
};

/** A file that the next message carries. Its copy lies on the virtual disk. */
export interface AttachmentItem {
  name: string;
  path: string;
  /** The media type that the system gave; it may be empty. */
  type: string;
  size: number;
  /** A local address of an image. */
  preview?: string;
  /** The beginning of a text file. */
  excerpt: string;
  kind: AttachmentKind;
  /** The file was made from this pasted text. */
  pasted?: { text: string };
  /** Only images that the AI may see are checked. */
  check?: ImageCheckResult;
}

export interface AttachmentList {
  items: AttachmentItem[];
  /** What an undo brings back. */
  removed: { item: AttachmentItem; index: number } | null;
}

export const NO_ATTACHMENTS: AttachmentList = { items: [], removed: null };

const EXCERPT_BYTES = 2048;
const PASTE_FILE_THRESHOLD = 2000;
const PASTE_TITLE_MAX = 60;
const PASTE_TITLE_WORDS = 6;

/** The images whose masked copies the AI may see. */
export function isImageName(name: string): boolean {
  return /\.(png|jpe?g|webp|gif)$/i.test(name);
}

export function attachmentKind(name: string, type: string): AttachmentKind {
  if (type.startsWith('image/') || isImageName(name)) return 'image';
  if (type === 'application/pdf' || /\.pdf$/i.test(name)) return 'pdf';
  if (type.startsWith('text/') || /\.(md|txt|csv|json)$/i.test(name)) return 'text';
  return 'file';
}

export async function textExcerpt(file: File): Promise<string> {
  return attachmentKind(file.name, file.type) === 'text' ? file.slice(0, EXCERPT_BYTES).text() : '';
}

/** The name for a pasted text that is too long for the field; null when it fits. */
export function pasteAsFile(text: string): { name: string; title: string } | null {
  if (text.length <= PASTE_FILE_THRESHOLD) return null;
  const title = pasteTitle((text.match(/[\p{L}\p{N}]+/gu) ?? []).slice(0, PASTE_TITLE_WORDS));
  return { name: `${title}.txt`, title };
}

export function pasteTitle([first, ...more]: string[]): string {
  if (!first) return 'Pasted text';
  let title = first.slice(0, PASTE_TITLE_MAX);
  for (const word of more) {
    if (title.length + 1 + word.length > PASTE_TITLE_MAX) break;
    title += ` ${word}`;
  }
  return title;
}

export function formatByteSize(bytes: number): string {
  if (bytes < 1024) return bytes === 1 ? '1 byte' : `${bytes} bytes`;
  const [unit, size] = bytes < 1024 ** 2 ? ['KB', 1024] : ['MB', 1024 ** 2];
  return `${Math.round((bytes / (size as number)) * 10) / 10} ${unit}`;
}

export function addAttachment({ items, removed }: AttachmentList, item: AttachmentItem): AttachmentList {
  return { items: [...items, item], removed };
}

export function removeAttachment(list: AttachmentList, path: string): AttachmentList {
  const index = list.items.findIndex((it) => it.path === path);
  const item = list.items[index];
  return item ? { items: list.items.toSpliced(index, 1), removed: { item, index } } : list;
}

export function restoreAttachment(list: AttachmentList): AttachmentList {
  if (!list.removed) return list;
  const { item, index } = list.removed;
  return { items: list.items.toSpliced(index, 0, item), removed: null };
}

export function forgetRemovedAttachment({ items }: AttachmentList): AttachmentList {
  return { items, removed: null };
}

/** Without an undo: the files are on their way, or their text has moved into the field. */
export function dropAttachments({ items, removed }: AttachmentList, paths: string[]): AttachmentList {
  return {
    items: items.filter(({ path }) => !paths.includes(path)),
    removed: removed && paths.includes(removed.item.path) ? null : removed,
  };
}

export function setAttachmentCheck(
  { items, removed }: AttachmentList,
  path: string,
  check: ImageCheckResult,
): AttachmentList {
  const withCheck = (item: AttachmentItem) => (item.path === path ? { ...item, check } : item);
  return { items: items.map(withCheck), removed: removed && { ...removed, item: withCheck(removed.item) } };
}

/** The addresses that no file of the list needs any more. */
export function stalePreviews(previews: Iterable<string>, { items, removed }: AttachmentList): string[] {
  const used = new Set([...items, ...(removed ? [removed.item] : [])].map(({ preview }) => preview));
  return [...previews].filter((it) => !used.has(it));
}
