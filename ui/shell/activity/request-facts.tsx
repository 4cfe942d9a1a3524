/*
 * Turns a call into pairs of term and description: its name first, then the texts that
 * `requestTexts` picks from its arguments. Each text is shown as empty, whole, or as a beginning
 * that can be unfolded. The pairs come without a list around them, so the caller has to supply the
 * `dl`.
 */
import { Fragment, useId, useState } from 'react';
import type { PendingInteraction } from '../../../src/shared/sdk/index.ts';
import { PrivateText } from '../../chat/private-text.tsx';
import { RecordedText } from '../../chat/tools/recorded-text.tsx';
import { Button } from '../../kit/index.ts';
import { beginningOf, requestTexts } from './request-texts.ts';

/** What the user decides about, for a list of facts. */
export function RequestFacts({ call }: { call: NonNullable<PendingInteraction['call']> }) {
  return (
    <>
      <dt>Step</dt>
      <dd>{call.name}</dd>
      {requestTexts(call.args).map(({ label, text }) => (
        <Fragment key={label}>
          <dt>{label}</dt>
          <dd>
            <FactText label={label} text={text} />
          </dd>
        </Fragment>
      ))}
    </>
  );
}

/** Also says that a text is empty: written to a file, it takes the place of what is there. */
function FactText({ label, text }: { label: string; text: string }) {
  const [isOpen, setOpen] = useState(false);
  const textId = useId();
  const beginning = beginningOf(text);
  // Has to come before the next check: `beginningOf` gives null for an empty text too, which would
  // then be drawn as nothing.
  if (!text) return <span className="muted">Empty</span>;
  // No beginning means that nothing would be cut. Then "a\nb" goes to the component for several
  // lines, and "a" to the one for running text.
  if (!beginning) return text.includes('\n') ? <RecordedText text={text} /> : <PrivateText text={text} />;
  return (
    <>
      <div id={textId}>
        <RecordedText text={isOpen ? text : beginning} />
      </div>
      <Button variant="ghost" size="sm" aria-expanded={isOpen} aria-controls={textId} onClick={() => setOpen(!isOpen)}>
        {isOpen ? 'Show less' : 'Show all'}
        <span className="sr-only"> of {label}</span>
      </Button>
    </>
  );
}
