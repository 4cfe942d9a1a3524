/** Roles of controls. What a snapshot shows as a control can be addressed by its name, so both go by this set. */
export const ADDRESSABLE_ROLES: ReadonlySet<string> = new Set([
  'textbox',
  'searchbox',
  'combobox',
  'listbox',
  'checkbox',
  'radio',
  'button',
  'link',
  'spinbutton',
  'slider',
  'switch',
  'menuitem',
  'menuitemcheckbox',
  'menuitemradio',
  'option',
  'tab',
  'treeitem',
]);

/** Their name is the question or the section that the controls inside belong to. */
export const GROUP_ROLES: ReadonlySet<string> = new Set(['group', 'radiogroup']);

/** A frame is shown as context, but is no target. */
export const INTERACTIVE_ROLES: ReadonlySet<string> = new Set([...ADDRESSABLE_ROLES, 'Iframe']);

export const CONTENT_ROLES: ReadonlySet<string> = new Set([
  'heading',
  'cell',
  'gridcell',
  'columnheader',
  'rowheader',
  'listitem',
  'article',
  'region',
  'main',
  'navigation',
  'StaticText',
  'LabelText',
]);

/** Readers of forms find in them the questions of fields without a name, and which options belong together. */
export const SCAN_STRUCTURE_ROLES: ReadonlySet<string> = new Set(['StaticText', 'LabelText', ...GROUP_ROLES]);
