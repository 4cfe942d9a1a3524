/*
 * Turns classified controls into two views that share their ids: fields, whose options are cut to
 * a cap, and targets, which hold what an action needs to reach the control. Fillable controls are
 * put in page order and gathered into groups, and each group gives at most one entry: several
 * members go to groupedEntry, a lone one to singleEntry. Captions start from bestLabel, and a lone
 * control can get its legend in front.
 */
import { normalizeName } from '../../../../../shared/normalize-name.ts';
import {
  ACTION_FOR_ROLE,
  type AdapterScanResult,
  type FieldRole,
  type FieldTarget,
  type FormField,
} from '../form-adapter.ts';
import type { Control, ControlRole } from '../page-controls/control.ts';
import { bestLabel } from './best-label.ts';

/** Long lists would fill the model's context. It can ask for the rest. */
const INLINE_OPTIONS_CAP = 25;
/** Captions that need their question: of what date, or of which period? */
const DATE_PART = /^(?:day|month|year|dd|mm|yyyy|from|to|tag|monat|jahr)[ *]*$/i;
const TOGGLE_ROLES: ControlRole[] = ['checkbox', 'radio', 'switch', 'button'];
/**
 * A role that is missing here, such as searchbox, gives no field of its own.
 */
const SINGLE_ROLE: Partial<Record<ControlRole, FieldRole>> = {
  text: 'text',
  textarea: 'textarea',
  contenteditable: 'textarea',
  spinbutton: 'number',
  select: 'select',
  combobox: 'select',
  listbox: 'select',
  checkbox: 'checkbox',
  switch: 'checkbox',
  radio: 'radio',
  file: 'file',
};

interface Entry {
  field: FormField;
  target: FieldTarget;
}

/** One field for each control, and one for each group of toggles, in the order of the page. */
export function toFormFields(controls: readonly Control[]): AdapterScanResult {
  const fillable = inPageOrder(controls).filter(isFillable);
  const groups = groupsOf(fillable);
  // Only lone controls are counted, so an option inside a group does not make a caption ambiguous.
  const singles = groups.flatMap((members) => (members.length > 1 ? [] : members));
  const captions = Map.groupBy(singles, bestLabel);
  // Two lone controls captioned "Start" under the legends "Job" and "School" become "Job: Start"
  // and "School: Start". The legend is the last one that differs from the caption. Without one the
  // caption stays bare.
  const captionOf = (control: Control) => {
    const caption = bestLabel(control);
    const legend = control.signals.legendPath?.findLast((it) => it !== caption);
    const isClear = captions.get(caption)!.length === 1 && !DATE_PART.test(caption);
    return isClear || !caption || !legend ? caption : `${legend}: ${caption}`;
  };
  const entries = groups.flatMap((members) =>
    members.length > 1 ? groupedEntry(members) : (singleEntry(members[0]!, captionOf(members[0]!)) ?? []),
  );
  return {
    fields: entries.map(({ field }) => field),
    targets: new Map(entries.map(({ target }) => [target.id, target])),
  };
}

function isFillable({ context, role, state, groupKey }: Control): boolean {
  // A file input counts even while hidden, because pages often show a styled button in its stead.
  // A button counts only as an answer within a group.
  if (context === 'chrome' || state.disabled || (state.hidden && role !== 'file')) return false;
  return role === 'button' ? groupKey !== undefined : role in SINGLE_ROLE;
}

/** A control that only the accessibility tree has stands behind the one before it there. */
function inPageOrder(controls: readonly Control[]): Control[] {
  // A control without domOrder takes the place of the one before it, or -1 at the start. The sort
  // is stable: orders 5, none, 2 become places 5, 5, 2, so the third comes first and the other two
  // stay together.
  let place = -1;
  const places = controls.map((control) => {
    place = control.domOrder ?? place;
    return { control, place };
  });
  return places.toSorted((a, b) => a.place - b.place).map(({ control }) => control);
}

/** Two jobs or two schools may ask the same: there the first option comes again, and begins another group. */
function groupsOf(controls: readonly Control[]): Control[][] {
  const groups: Control[][] = [];
  // Only the newest group of a key takes members. Yes, No, Yes, No under one key gives two groups,
  // unless the repeated options share a name attribute.
  const latest = new Map<string, Control[]>();
  for (const control of controls) {
    const key = isGrouped(control) ? keyOf(control) : control.censusId;
    const group = latest.get(key);
    if (group && !group.some((it) => isRepeated(it, control))) {
      group.push(control);
      continue;
    }
    const next = [control];
    groups.push(next);
    latest.set(key, next);
  }
  return groups;
}

/** Options with one name belong together, whatever their texts are. */
function isRepeated(option: Control, next: Control): boolean {
  const text = bestLabel(next);
  const { nameAttr } = next.signals;
  return text !== '' && text === bestLabel(option) && !(nameAttr && nameAttr === option.signals.nameAttr);
}

function isGrouped({ role, groupKey }: Control): boolean {
  return TOGGLE_ROLES.includes(role) && groupKey !== undefined;
}

function keyOf({ frameKey, formRootId = '', groupKey }: Control): string {
  // Frame and form are part of the key, so equal group keys in two forms stay apart.
  return [frameKey, formRootId, groupKey].join('\0');
}

function groupedEntry(members: readonly Control[]): Entry {
  const [first] = members as [Control];
  const options = members.map((member) => ({ id: member.censusId, text: bestLabel(member) }));
  // The keys of optionTextToId are normalized texts, so a lookup has to normalize in the same way.
  const byText = [...Map.groupBy(options, ({ text }) => normalizeName(text))];
  // The first member whose last legend is not blank names the group. Failing that, the group key
  // does.
  const legends = members.map(({ signals }) => signals.legendPath?.at(-1)?.trim());
  const shared = {
    id: `g:${first.backendId === undefined ? first.censusId : `${first.frameKey}:${first.backendId}`}`,
    label: legends.find(Boolean) ?? first.groupKey ?? '',
    role: members.some(({ role }) => role === 'radio' || role === 'button') ? 'radio-group' : 'checkbox-group',
    ...(options.some(({ text }) => text === '') && { needsInput: true }),
    ...(members.some(({ state }) => state.required) && { required: true }),
  } as const;
  // With 30 options the field lists 25 and sets optionsTruncated, while the target keeps all 30
  // texts. A member without a backendId is missing from optionTargets.
  return {
    field: {
      ...shared,
      options: options.slice(0, INLINE_OPTIONS_CAP),
      ...(options.length > INLINE_OPTIONS_CAP && { optionsTruncated: true }),
    },
    target: {
      ...shared,
      action: ACTION_FOR_ROLE[shared.role],
      optionTargets: new Map(
        members.flatMap(({ censusId, backendId }) => (backendId === undefined ? [] : [[censusId, backendId] as const])),
      ),
      // A text that several have tells none of them.
      optionTextToId: new Map(byText.flatMap(([text, [it, ...others]]) => (others.length > 0 ? [] : [[text, it!.id]]))),
      options: options.map(({ text }) => text),
    },
  };
}

function singleEntry(control: Control, caption: string): Entry | undefined {
  const { censusId: id, backendId, signals, state, cssHint, options = [], optionsTruncated } = control;
  const role = SINGLE_ROLE[control.role];
  // A control without a caption is dropped unless it is a file input or required. A required one
  // stays under a fixed label and with needsInput, so that the gap is noticed.
  if (!role || (caption === '' && role !== 'file' && !state.required)) return undefined;
  const isUnnamed = caption === '' && role !== 'file';
  const selectionMode = signals.multiple && ('multiple' as const);
  const shared = {
    ...{ id, label: isUnnamed ? 'Unlabeled required field' : caption, role },
    ...((isUnnamed || (signals.multiple && role === 'select')) && { needsInput: true }),
    ...(signals.maxLength !== undefined && { maxLength: signals.maxLength }),
    ...(selectionMode && { selectionMode }),
    ...(state.required && { required: true }),
  } as const;
  // The list may have been cut before it came here, even if it is short. The target carries the
  // flag only in that case, since its own list is not cut here.
  const isCut = optionsTruncated || options.length > INLINE_OPTIONS_CAP;
  return {
    field: {
      ...shared,
      ...(options.length > 0 && { options: options.slice(0, INLINE_OPTIONS_CAP) }),
      ...(isCut && { optionsTruncated: true }),
    },
    target: {
      ...shared,
      action: ACTION_FOR_ROLE[role],
      ...(backendId !== undefined && { backendId }),
      ...(cssHint && role !== 'file' && { css: cssHint }), // the name of a file input may belong to several
      ...(options.length > 0 && { options }),
      ...(optionsTruncated && { optionsTruncated }),
    },
  };
}
