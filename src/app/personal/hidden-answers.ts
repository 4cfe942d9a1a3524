import { addressSuffixes } from '../../capabilities/profile/index.ts';
import { piiToken } from '../../shared/pii-token.ts';
import { identifiesNobody, isShortNumber } from '../../shared/private-values.ts';
import type { ProfileField } from '../../shared/sdk/index.ts';

/**
 * A profile as a model may read it. Nobody looks for "Yes" or "34" in texts, but beside its question it is as private as
 * any other answer, unless it is about work: those are sent, as the profile page says.
 */
export function withHiddenAnswers(profile: unknown): unknown {
  let suffixes: Map<ProfileField, string> | undefined;
  const hidden = JSON.stringify(profile, (name, it) => {
    if (name === 'fields') suffixes ??= addressSuffixes(it);
    if (!it?.piiType || it.piiType === 'work_auth') return it;
    if (isUnsought(it.value)) return { ...it, value: piiToken(it.label) };
    if (!isUnsought(it.value?.postalCode)) return it;
    return { ...it, value: { ...it.value, postalCode: piiToken(`Postal Code${suffixes?.get(it) ?? ''}`) } };
  });
  return JSON.parse(hidden);
}

function isUnsought(value: unknown): boolean {
  return identifiesNobody(String(value)) || isShortNumber(String(value));
}
