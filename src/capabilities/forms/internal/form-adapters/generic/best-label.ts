import { type Control, clean } from '../page-controls/control.ts';

/** A name that says nothing about the field. */
const PROMPT = /^(?:select(?:\.{3}|…)?|please select|choose an option)$/i;
const QUALIFIER = /\s*\((?:optional|required)\)$/i;
/** What a widget shows while it is empty, behind the caption. */
const EMPTY_VALUE =
  /\s*(?:please select|select\.{3}|mm\/dd\/yyyy|(?:please )?select (?:(?:an?|one|your)\s*)?\w+(?: \w+)?)$/i;

/** What the engine takes for a name where the markup ties no label to the control. */
const HINT_SOURCE = /^(?:placeholder|aria-placeholder|title)$/;

/** What an answer looks like, such as "you@example.com" or "MM/YYYY". It does not name the field. */
const EXAMPLE =
  /\S@\S|:\/\/|\be\.?g\b|^[^\p{L}]*\d[^\p{L}]*$|^(?:[dtjg]{2}|mm|[yja]{4})(?:\W+(?:[dtjg]{2}|mm|[yja]{2,4}))+$/iu;

/** What people read beside a control. It identifies nothing. */
export function bestLabel({ signals, options }: Control): string {
  const { axName, axNameSource = '', ariaLabel, labelFor, wrappingLabel, contextualLabel } = signals;
  const caption = clean(labelFor || wrappingLabel);
  const textBeside = EXAMPLE.test(signals.placeholder ?? '') && signals.textBeside;
  const read = HINT_SOURCE.test(axNameSource) && (caption || contextualLabel || textBeside);
  const names = [read, axName, ariaLabel, caption, signals.placeholder, signals.derivedLabel];
  let label = clean(names.find(Boolean) || '');
  if (contextualLabel && (label === '' || PROMPT.test(label))) label = contextualLabel;
  // An accessible name can go on with what the widget holds.
  if (caption && beginsWith(label, caption)) label = caption;
  return withoutValue(label.replace(QUALIFIER, '').trim(), options);
}

function withoutValue(label: string, options: readonly string[] = []): string {
  const heads = options
    .map((option) => option.trim())
    .filter((option) => option !== '' && option.length < label.length && label.endsWith(option))
    .map((option) => label.slice(0, -option.length).trim());
  const text = heads.find(Boolean) ?? label;
  return text.replace(EMPTY_VALUE, '').trim() || text;
}

/** As whole words. */
function beginsWith(text: string, start: string): boolean {
  const isStart = text.toLowerCase().startsWith(start.toLowerCase());
  return isStart && !/^[\p{L}\p{N}]/u.test(text.slice(start.length));
}
