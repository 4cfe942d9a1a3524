import { extractPiiFromFields } from '../../capabilities/profile/index.ts';
import { piiToken } from '../../shared/pii-token.ts';
import { identifiesNobody, isShortNumber } from '../../shared/private-values.ts';

/**
 * A profile as a model may read it. Nobody looks for "Yes" or "34" in texts, but beside its question it is as private as
 * any other answer, unless it is about work: those are sent, as the profile page says.
 */
export function withHiddenAnswers(profile: unknown): unknown {
  let entries: ReturnType<typeof extractPiiFromFields> = [];
  /** By which the value comes back: of two fields with the same label, each has its own. */
  const placeholderOf = (value: unknown, label: string, name = label) => {
    const isMeant = (it: (typeof entries)[number]) => it.original === value && `${it.label} `.startsWith(`${label} `);
    return entries.find(isMeant)?.replacement ?? piiToken(name);
  };
  const hidden = JSON.stringify(profile, (name, it) => {
    if (name === 'fields') entries = extractPiiFromFields(it);
    if (!it?.piiType || it.piiType === 'work_auth') return it;
    const { label, value } = it;
    if (isUnsought(value)) return { ...it, value: placeholderOf(value, label) };
    if (!isUnsought(value?.postalCode)) return it;
    const postalCode = placeholderOf(value.postalCode, `${label} / Postal Code`, 'Postal Code');
    return { ...it, value: { ...value, postalCode } };
  });
  return JSON.parse(hidden);
}

function isUnsought(value: unknown): boolean {
  return identifiesNobody(String(value)) || isShortNumber(String(value));
}
