import type { Control } from '../page-controls/control.ts';

/** The list that a library opens outside of the field. */
const LIBRARY_PORTAL = /downshift-\d|\biti-\d|react-?select\S*menu|select__menu/i;
const GENERIC_PORTAL = /[-_](?:menu|listbox|popup|flyout)(?![a-z\d_])/i;

const PLUMBING = /(?:re)?captcha|csrf|xsrf|nonce|honeypot|utm[_-]|^tabs?[-_]|[-_]tab$|^goog-(?:gt|te)-/i;
const UI_PREFIX = /^(?:btn|lbl|txt|ddl|chk|cbo|rad|fld|inp|sel)\s+/;
const OPAQUE = /^(?:.{0,2}|(?:field|item|option|input|select|value|col|q)\s*\d*|[\da-f]{6,})$/;

/** Without the lists of open dropdowns, and with captions where only an id or a name tells what a control is for. */
export function refineControls(controls: readonly Control[]): Control[] {
  return controls
    .filter((control) => !isMenuPortal(control))
    .map((control) => {
      const derivedLabel = deriveLabel(control);
      return derivedLabel ? { ...control, signals: { ...control.signals, derivedLabel } } : control;
    });
}

function isMenuPortal(control: Control): boolean {
  if (control.source !== 'dom' || control.role !== 'listbox') return false;
  const { idAttr = '', nameAttr = '' } = control.signals;
  const text = [idAttr, control.cssHint ?? '', nameAttr].join(' ');
  return LIBRARY_PORTAL.test(text) || (GENERIC_PORTAL.test(text) && accessibleName(control) === '');
}

function deriveLabel(control: Control): string {
  const { placeholder, textBeside, idAttr, nameAttr } = control.signals;
  const source = idAttr || nameAttr || '';
  if (control.role === 'button' || control.role === 'tab' || accessibleName(control) || placeholder) return '';
  return PLUMBING.test(source) ? '' : textBeside || humanizeId(source);
}

/** `info.yearsOfExperience.1` becomes "Years of experience", and what no person would read becomes "". */
function humanizeId(raw: string): string {
  const parts = raw.replace(/[._-]\d+$/, '').split(/[.[\]]/);
  const text = (parts.findLast(Boolean) ?? raw)
    .replace(/[_-]+/g, ' ')
    .replace(/([a-z\d])(?=[A-Z])/g, '$1 ')
    .replace(/\s+/g, ' ')
    .trim()
    .toLowerCase()
    .replace(UI_PREFIX, '');
  return OPAQUE.test(text) ? '' : text[0]!.toUpperCase() + text.slice(1);
}

function accessibleName({ signals }: Control): string {
  const { axName, ariaLabel, labelFor, wrappingLabel } = signals;
  return ([axName, ariaLabel, labelFor, wrappingLabel].find(Boolean) ?? '').trim();
}
