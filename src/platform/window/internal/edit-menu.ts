import type { AppWindow, EditRole, MenuItem, Page, Shell } from '../../../shell/types.ts';

const ITEMS: (EditRole | null)[] = ['undo', 'redo', null, 'cut', 'copy', 'paste', null, 'selectAll'];

/** Offers what every program does on a right click into a text field or on selected text. */
export function offerEditMenu(shell: Pick<Shell, 'popupMenu'>, window: AppWindow, page: Page): void {
  page.on('contextMenu', ({ edits }) => {
    if (!edits.paste && !edits.copy) return;
    const menu = ITEMS.map((role): MenuItem => (role ? { role, disabled: !edits[role] } : { separator: true }));
    void shell.popupMenu(window, menu);
  });
}
