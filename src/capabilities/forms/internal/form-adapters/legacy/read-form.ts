import { normalizeName } from '../../../../../shared/normalize-name.ts';
import {
  type ElementWithContext,
  extractQuotedLabel,
  groupAndExtractContext,
  parseInteractiveElements,
} from '../../snapshot-text/snapshot-lines.ts';
import { ACTION_FOR_ROLE, type FieldAction, type FieldRole } from '../form-adapter.ts';

/** A field that only its label identifies. */
export interface DiscoveredField {
  label: string;
  role: FieldRole;
  action: FieldAction;
}

/** Two fields with one label look the same here. */
export function readFormFromSnapshots(interactiveSnapshot: string, fullSnapshot: string): DiscoveredField[] {
  const roles = new Map<string, FieldRole>();
  return groupAndExtractContext(parseInteractiveElements(interactiveSnapshot), fullSnapshot).flatMap((item) => {
    const { key, label } = captionOf(item);
    if (key === '') return [];
    const role = roles.get(key) ?? roleOf(item);
    roles.set(key, role);
    return { label: label || key, role, action: ACTION_FOR_ROLE[role] };
  });
}

/** A group goes by its question: by its first option, every question with "Yes" and "No" would be the same. */
function captionOf({ elements, question }: ElementWithContext): { key: string; label: string } {
  const names = elements.map(({ line }) => extractQuotedLabel(line)?.trim() ?? '');
  return {
    key: normalizeName(question || names.join('|')),
    label: question || names.filter(Boolean).join(' | '),
  };
}

function roleOf({ elements }: ElementWithContext): FieldRole {
  const { kind, normalized } = elements[0]!;
  if (kind !== 'other') return kind;
  if (/^(?:combobox|listbox)/i.test(normalized)) return 'select';
  if (/^textarea/i.test(normalized)) return 'textarea';
  return /^spinbutton/i.test(normalized) ? 'number' : 'text';
}
