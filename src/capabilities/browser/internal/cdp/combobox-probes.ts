import { readFileSync } from 'node:fs';

/** Where a trusted click reaches an option, in the frame's viewport, or what covers it there. */
export interface OptionClickTarget {
  x: number;
  y: number;
  /** No other place shows the same text. */
  isOnly: boolean;
  obscured: boolean;
  /** An element such as `DIV.overlay`; `null` as a text when the option lies outside the viewport. */
  obscuredBy?: string;
}

const SCRIPT = readFileSync(new URL('./combobox-options.page.js', import.meta.url), 'utf8');

/** Evaluates to the texts of all visible options. */
export const LIST_VISIBLE_COMBOBOX_OPTIONS_EXPR = expression('listOptions()');

/** Evaluates to an `OptionClickTarget`, or to null without such an option. `target`: its text, trimmed, in lower case. */
export function buildClickComboboxOptionByTextExpr(target: string): string {
  return expression(`locateOption(${JSON.stringify(target)})`);
}

/** Evaluates to whether there is such an option, which has then been clicked by events of the page's own. */
export function buildDispatchClickComboboxOptionExpr(target: string): string {
  return expression(`clickOption(${JSON.stringify(target)})`);
}

function expression(call: string): string {
  return `(() => { ${SCRIPT}\nreturn ${call}; })()`;
}
