import { type AttachedFile, attachmentLine } from '../../../src/shared/chat/attachments.ts';
import { counted } from '../counted.ts';

/** What the user points the AI at with the next message. */
export type SourceChip =
  | { kind: 'tabs'; tabs: { id: string; title: string; detail: string }[] }
  | { kind: 'profile'; fields: { id: string; label: string; hidden: boolean }[] }
  | { kind: 'web' }
  | { kind: 'app'; id: string; name: string }
  | { kind: 'schedule' };

/** A message has at most one chip of a key. */
export function chipKey(chip: SourceChip): string {
  return chip.kind === 'app' ? `app:${chip.id}` : chip.kind;
}

export function chipLabel(chip: SourceChip): string {
  switch (chip.kind) {
    case 'tabs':
      return counted(chip.tabs.length, 'workspace tab');
    case 'profile':
      return `Profile · ${counted(chip.fields.length, 'detail')}`;
    case 'web':
      return 'Web search';
    case 'app':
      return chip.name;
    case 'schedule':
      return 'Schedules';
  }
}

/** How many private details the chip names; the AI gets a placeholder for each. */
export function hiddenCount(chip: SourceChip): number {
  return chip.kind === 'profile' ? chip.fields.filter(({ hidden }) => hidden).length : 0;
}

/** What the message says for the chip. */
export function chipLine(chip: SourceChip): string {
  switch (chip.kind) {
    case 'tabs':
      return `Use these workspace tabs: ${chip.tabs.map(({ title, detail }) => `${title} (${detail})`).join('; ')}`;
    case 'profile':
      return `Use these saved profile details: ${chip.fields.map(({ label }) => label).join(', ')}.`;
    case 'web':
      return 'Search the web for this request.';
    case 'app':
      return `Use the mini app ${chip.name} (app ID: ${chip.id}) for this request.`;
    case 'schedule':
      return 'Create a schedule for this request.';
  }
}

/** A chip replaces the one with its key where that stands. */
export function addChip(chips: SourceChip[], chip: SourceChip): SourceChip[] {
  const key = chipKey(chip);
  const isThere = chips.some((it) => chipKey(it) === key);
  return isThere ? chips.map((it) => (chipKey(it) === key ? chip : it)) : [...chips, chip];
}

/** The one text that leaves for the chat: what was typed, then a line for each chip and each file. */
export function composeMessage(text: string, chips: SourceChip[], files: AttachedFile[]): string {
  return [text.trim(), ...chips.map(chipLine), ...files.map(fileLine)].filter(Boolean).join('\n');
}

/** Names the copy: its name can differ from the file's, and a line with another is not read as a file. */
function fileLine({ path }: AttachedFile): string {
  return attachmentLine({ name: path.slice(path.lastIndexOf('/') + 1), path });
}
