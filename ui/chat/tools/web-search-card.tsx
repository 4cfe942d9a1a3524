/*
 * Shows the outcome of one web search as a card. The state decides whether a count and a note
 * appear, while the list of links depends only on there being results, so incomplete results are
 * counted, explained and listed together.
 */
import type { WebSearchResult } from '../../../src/shared/chat/search.ts';
import { counted } from '../counted.ts';
import { PrivateText } from '../private-text.tsx';
import { SourceLink } from '../sources/source-link.tsx';

const UNREADABLE = 'The search page could not be read. It may have changed or require a human check.';

/**
 * Typed over every state, so a state added to WebSearchResult does not compile until it has a note
 * here. Both states in which the page could not be read share one text.
 */
const NOTES: Record<WebSearchResult['state'], string> = {
  ok: '',
  empty: 'No results found.',
  incomplete: 'These results are incomplete. The search reached its limit or some links were not available.',
  source_changed: UNREADABLE,
  login_required: UNREADABLE,
};

export function WebSearchCard({
  search: { provider, query, state, results },
  workspaceKey,
  onOpen,
}: {
  search: WebSearchResult;
  workspaceKey: string | null;
  onOpen?: (() => void) | undefined;
}) {
  // Each result is keyed by its url, so urls have to be unique within one search for React to tell
  // the rows apart.
  return (
    <section className="tool-card">
      <dl className="facts">
        <dt>Tool</dt>
        <dd>Web search · {provider}</dd>
        <dt>Sent</dt>
        <dd>
          <PrivateText text={query} />
        </dd>
        {(state === 'ok' || state === 'incomplete') && (
          <>
            <dt>Got back</dt>
            <dd>{counted(results.length, 'result')}</dd>
          </>
        )}
      </dl>
      {NOTES[state] && <p>{NOTES[state]}</p>}
      {results.length > 0 && (
        <ol className="search-results">
          {results.map(({ title, url, snippet }) => (
            <li key={url}>
              <SourceLink url={url} title={title} workspaceKey={workspaceKey} onOpen={onOpen} compact />
              {snippet && (
                <p className="muted">
                  <PrivateText text={snippet} />
                </p>
              )}
            </li>
          ))}
        </ol>
      )}
      <p className="muted">Search results; destination pages have not been read by this tool.</p>
    </section>
  );
}
