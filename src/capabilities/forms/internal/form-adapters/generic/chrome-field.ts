import type { Control, ControlRole } from '../page-controls/control.ts';
import { bestLabel } from './best-label.ts';

const FURNITURE_LANDMARKS = ['banner', 'navigation', 'contentinfo', 'search'];
const DROPDOWNS: ControlRole[] = ['select', 'combobox', 'listbox'];
const LANGUAGE_SWITCH = /^(?:(?:select|change|choose)\s+)?language$|^select your language$|^i speak this language$/i;

const COOKIE_CATEGORY =
  /^(?:essential|strictly necessary|performance|targeting|functional|functionality|advertising|analytics|social media)(?: cookies?)?$/;
/** What a form has its user agree to. The boxes of a banner name kinds of cookies. */
const AGREEMENT = /\b(?:terms|conditions|privacy|policy|policies)\b/;
const FURNITURE_LABELS = [
  // Templates that were never filled in.
  /^(?:checkbox label|switch label|radio label|toggle|label|select\.{3}|select an option)$/,
  // Placeholders alone, or run together with a label.
  /^(?:(?:mm|mm\s*\/\s*dd|dd\s*\/\s*mm)\s*\/\s*yyyy|start typing\.{0,3}|please select)$/,
  /select a (?:state|country|option|date|value)$/,
  /type a .*\bpress enter$/,
  /\bleave (?:this|it)(?: field)? (?:blank|empty)\b/,
  /^(?:other response|your information|select from the list below)$/,
  /^need help/,
  /^items selected$/, // a list of answers beside the field that takes them
];

/** Whether the control belongs to what surrounds a page's content, or is a trap for programs. */
export function isChrome(control: Control): boolean {
  const { role, signals, state } = control;
  const { landmark, inputType, nameAttr } = signals;
  const isLetter = role === 'textarea' || role === 'contenteditable'; // messengers have theirs in the footer of a chat
  if (landmark && FURNITURE_LANDMARKS.includes(landmark) && !(landmark === 'contentinfo' && isLetter)) return true;
  const label = bestLabel(control);
  if (state.hidden && label === '' && (role === 'text' || role === 'textarea')) return true;
  const isSearch = /^search\b/i.test(label) || /^(?:q|query|search)$/i.test(nameAttr ?? '');
  if (state.required && !isSearch && label !== '') return false; // nobody has to answer a banner
  if (role === 'searchbox' || inputType === 'search') return true;
  if (role === 'text' || role === 'combobox') {
    if (isSearch || /\bsearch\b(?!.*\?$)/i.test(label)) return true; // no question
  }
  if (state.required) return false;
  if (DROPDOWNS.includes(role) && LANGUAGE_SWITCH.test(label)) return true;
  return role !== 'button' && isChromeField({ label, isToggle: /^(?:checkbox|switch|radio)$/.test(role) });
}

/** Whether the label is that of page furniture rather than of a question. */
function isChromeField({ label, isToggle }: { label: string; isToggle: boolean }): boolean {
  const text = label
    .replace(/(?<![\s*✱·])[\s*✱·]+$/, '')
    .trim()
    .toLowerCase()
    .replace(/\s+/g, ' ');
  if (text.includes('cookie') && !(isToggle && AGREEMENT.test(text))) return true;
  if (isToggle && COOKIE_CATEGORY.test(text)) return true;
  return FURNITURE_LABELS.some((pattern) => pattern.test(text));
}
