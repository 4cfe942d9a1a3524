import type { PageElement } from '../page-document.ts';

export type ControlRole =
  | 'text'
  | 'textarea'
  | 'searchbox'
  | 'select'
  | 'combobox'
  | 'listbox'
  | 'checkbox'
  | 'radio'
  | 'switch'
  | 'spinbutton'
  | 'slider'
  | 'button'
  | 'tab'
  | 'file'
  | 'contenteditable'
  | 'unknown';

/** What is not so is absent, except where a value says so. */
export interface ControlState {
  required?: true;
  disabled?: true;
  readonly?: true;
  focusable?: true;
  invalid?: true;
  checked?: boolean | 'mixed';
  expanded?: boolean;
  multiline?: true;
  /** What kind of popup, such as "listbox". */
  hasPopup?: string;
  hidden?: true;
}

/** What the page says about a control, in the accessibility tree and in its markup. */
export interface ControlSignals {
  axName?: string;
  /** The attribute or the kind of source that the engine names first for it. */
  axNameSource?: string;
  landmark?: string;
  inDialog?: true;
  /** Up to three texts before the control, the nearest last. */
  nearbyText?: string[];
  /** The captions of the groups around it, outermost first. */
  legendPath?: readonly string[];
  tag?: string;
  inputType?: string;
  nameAttr?: string;
  idAttr?: string;
  dataQa?: string;
  autocomplete?: string;
  placeholder?: string;
  ariaLabel?: string;
  /** Of the label that belongs to the control by its id or its place. */
  labelFor?: string;
  wrappingLabel?: string;
  /** The one heading of the control's own box. */
  contextualLabel?: string;
  /** What people read right before it, or behind a box to tick. */
  textBeside?: string;
  maxLength?: number;
  multiple?: true;
  /** The text beside it, or made from an id such as `yearsOfExperience`, where the control has no name. */
  derivedLabel?: string;
}

/** One control of a page, as both the accessibility tree and the markup know it. */
export interface Control {
  /** Holds for as long as the page keeps the element. Captions never identify a control. */
  censusId: string;
  backendId?: number;
  /** "f0" is the page itself, and each frame has the next number. */
  frameKey: string;
  source: 'ax' | 'dom' | 'both';
  role: ControlRole;
  axRole?: string;
  signals: ControlSignals;
  state: ControlState;
  /** "chrome" is what surrounds the content, such as navigation and search. */
  context: 'unknown' | 'form' | 'chrome';
  formRootId?: string;
  /** Checkboxes and radio buttons that share it answer one question. */
  groupKey?: string;
  /** Its place among the controls of the markup. */
  domOrder?: number;
  domFormIndex?: number;
  inAxForm?: true;
  options?: string[];
  optionsTruncated?: true;
  cssHint?: string;
  /** In the markup. */
  element?: PageElement;
}

/** The most options that are kept of one control. */
export const OPTIONS_CAP = 200;

/** A prompt that stands among the options. "Choose not to disclose" is an answer. */
export const PLACEHOLDER_OPTION = /^(?:(?:please\s+)?select\b|choose\b(?!\s+not\b)|-+\s*$)/i;

/** No question is longer, and a model would read all of it. */
const MAX_TEXT = 2_000;

export function clean(text: string | null | undefined): string {
  return (text ?? '').replace(/\s+/g, ' ').trim().slice(0, MAX_TEXT);
}
