/*
 * Tells how many details are hidden across the given texts, and renders nothing when there are
 * none.
 */
import { counted } from '../counted.ts';
import { countHiddenDetails } from '../hidden-details.ts';

export function RecordedReplyPrivacyNote({ texts }: { texts: string[] }) {
  const hidden = countHiddenDetails(texts);
  if (hidden === 0) return null;
  return <p className="muted hidden-count">{counted(hidden, 'detail')} hidden in this recorded reply</p>;
}
