/*
 * Draws one pending interaction and sends the user's reply to it. An approval gets two buttons
 * that resolve with a decision; any other kind gets a text field, whose options write into the
 * same draft. The draft lives in a store under the interaction's id and so outlasts this
 * component, while the busy and failed flags go with the mounted item. A reply that was taken
 * doesn't remove the item here: it goes when the list of the parent no longer has it.
 */
import type { PendingInteraction } from '../../../src/shared/sdk/index.ts';
import { PrivateText } from '../../chat/private-text.tsx';
import { Button, Failure, inputClass, useIgnoreEarlyClick } from '../../kit/index.ts';
import { RequestFacts } from './request-facts.tsx';
import { useUnsentAnswer } from './unsent-answers.ts';
import { useResolveInteraction } from './use-resolve-interaction.ts';

/** One approval or question of an agent run or a script, answered in place. The `position` is that in the list. */
export function PendingRequestItem({ item, position }: { item: PendingInteraction; position: number }) {
  const [answer, setAnswer] = useUnsentAnswer(item.id);
  // One flag serves both decisions, so once "Deny" is on its way "Approve once" is disabled too.
  const { resolve, isBusy, hasFailed } = useResolveInteraction(item.id);
  // When a request leaves the list, the next one moves up under the pointer, so the guard has to
  // know of a changed position.
  const ignoreEarlyClick = useIgnoreEarlyClick(position);

  return (
    <section className="activity-request">
      <p className="small muted ellipsis">{[item.appId, item.connection].filter(Boolean).join(' · ')}</p>
      <h3>
        <PrivateText text={item.title} />
      </h3>
      {item.summary && (
        <p>
          <PrivateText text={item.summary} />
        </p>
      )}
      {item.call && (
        <dl className="facts">
          <RequestFacts call={item.call} />
        </dl>
      )}
      {item.kind === 'approval' ? (
        <div className="buttons" onClickCapture={ignoreEarlyClick}>
          <Button size="sm" disabled={isBusy} onClick={() => resolve({ decision: 'denied' })}>
            Deny
          </Button>
          <Button size="sm" variant="primary" disabled={isBusy} onClick={() => resolve({ decision: 'approved' })}>
            Approve once
          </Button>
        </div>
      ) : (
        <form
          onSubmit={(event) => {
            // The browser would otherwise submit the form itself and load the page anew, which
            // would also lose the drafts kept in memory.
            event.preventDefault();
            // Sent as typed: trimming just decides whether the button is enabled, so " yes " keeps
            // its spaces.
            resolve({ answer });
          }}
        >
          {item.options.length > 0 && (
            <div className="buttons">
              {item.options.map((option) => (
                <Button key={option} size="sm" aria-pressed={answer === option} onClick={() => setAnswer(option)}>
                  <PrivateText text={option} />
                </Button>
              ))}
            </div>
          )}
          <div className="line">
            <input
              className={inputClass}
              aria-label="Answer pending question"
              value={answer}
              onChange={(event) => setAnswer(event.target.value)}
            />
            <Button type="submit" variant="primary" disabled={isBusy || !answer.trim()}>
              Send answer
            </Button>
          </div>
        </form>
      )}
      {hasFailed && <Failure>This request could not be resolved.</Failure>}
    </section>
  );
}
