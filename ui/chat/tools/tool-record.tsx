/*
 * Renders one tool call as a list of facts: what was sent, what came back or why there is nothing
 * to show, and how long it took.
 */
import type { ChatToolRow } from '../../../src/shared/sdk/index.ts';
import { RecordedText } from './recorded-text.tsx';

/** What was sent and what came back, as it was recorded. */
export function ToolRecord({ row, details }: { row: ChatToolRow; details: NonNullable<ChatToolRow['details']> }) {
  // Only an undefined elapsedMs hides the time: 0 is still shown, and 1540 reads 1.5 seconds in an
  // English locale.
  const { name, input, output, elapsedMs } = details;
  const isOpen = row.state === 'running' || row.state === 'waiting';
  return (
    <dl className="facts">
      <dt>Tool</dt>
      <dd>
        {row.service} <code>{name}</code>
      </dd>
      <dt>Sent</dt>
      <dd>{input ? <RecordedText text={prettyJson(input)} /> : 'Input is not available.'}</dd>
      <dt>{row.state === 'failed' ? 'Problem' : 'Got back'}</dt>
      <dd>
        {output && <RecordedText text={prettyJson(output)} />}
        {!output && (isOpen ? 'Waiting for the result…' : 'Result is not available.')}
      </dd>
      {elapsedMs !== undefined && (
        <>
          <dt>Took</dt>
          <dd>{`${(elapsedMs / 1000).toLocaleString(undefined, { maximumFractionDigits: 1 })} seconds`}</dd>
        </>
      )}
    </dl>
  );
}

/**
 * Valid JSON is indented by two spaces, so {"a":1} takes three lines. A cut {"a": fails to parse
 * and is shown unchanged.
 */
function prettyJson(text: string): string {
  try {
    return JSON.stringify(JSON.parse(text), null, 2);
  } catch {
    return text; // plain text, or JSON that was cut
  }
}
