import { PII_PLACEHOLDER_PATTERN } from './hidden-details.ts';
import { inPlace } from './in-place.tsx';

/** A text in which black bars stand for the values that the AI never saw. */
export function PrivateText({ text }: { text: string }) {
  const shown = text.split(PII_PLACEHOLDER_PATTERN);
  if (shown.length === 1) return text;
  return inPlace(shown, (piece, index) => (
    <>
      {index > 0 && <HiddenDetail />}
      {piece}
    </>
  ));
}

function HiddenDetail() {
  return (
    <span
      className="hidden-detail"
      role="img"
      aria-label="Private detail hidden"
      title="This value was replaced before Harness dispatch"
    />
  );
}
