import { piiToken } from '../../shared/pii-token.ts';
import { identifiesNobody } from '../../shared/private-values.ts';

/**
 * A profile as a model may read it. Nobody looks for "Yes" in texts, but beside its question it is as private as any
 * other answer, unless it is about work: those are sent, as the profile page says.
 */
export function withHiddenAnswers(profile: unknown): unknown {
  const hidden = JSON.stringify(profile, (_, field) => {
    const isHidden = field?.piiType && field.piiType !== 'work_auth' && identifiesNobody(String(field.value));
    return isHidden ? { ...field, value: piiToken(field.label) } : field;
  });
  return JSON.parse(hidden);
}
