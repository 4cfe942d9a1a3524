/*
 * Draws a pending request of the agent as a card and sends back what the user decides. The kind of
 * the request picks the card: one asks for a yes or no to an action, the other takes a typed or
 * chosen answer. Both answer through `useReply`, which also tells them whether a reply is under
 * way or has failed. No card hides itself; it is drawn for as long as its caller passes the
 * interaction. Much of the rest keeps the keyboard focus in a useful place as cards come and go.
 */
import { type FormEvent, useId, useLayoutEffect, useRef } from 'react';
import { Link } from 'react-router';
import type { InteractionReply, PendingInteraction } from '../../src/shared/sdk/index.ts';
import { ACCESS_ROUTES } from '../access/access-routes.ts';
import { Badge, Button, ignoreDoubleClick, inputClass, labelClass, useIgnoreEarlyClick } from '../kit/index.ts';
import { RequestFacts, useResolveInteraction, useUnsentAnswer } from '../shell/activity/index.ts';
import { focusMessageField } from './focus-message-field.ts';
import { PrivateText } from './private-text.tsx';

interface CardProps {
  interaction: PendingInteraction;
  /** Another value whenever the card may have moved. */
  place: string;
}

/** A request of the agent that waits for the user. It leaves when the request is no longer pending. */
export function InteractionCard(props: CardProps) {
  // Any kind other than `approval` is drawn as a question.
  const Card = props.interaction.kind === 'approval' ? ApprovalCard : QuestionCard;
  return <Card {...props} />;
}

function ApprovalCard({ interaction: { id, appId, title, summary, connection, call }, place }: CardProps) {
  const { reply, isBusy, hasFailed } = useReply(id);
  const ignoreEarlyClick = useIgnoreEarlyClick(place);
  const headingId = useId();
  return (
    <section className="request" aria-labelledby={headingId}>
      <header>
        <h2 id={headingId}>
          <PrivateText text={title} />
        </h2>
        <Badge tone="amber">Needs your OK</Badge>
      </header>
      <dl className="facts">
        <dt>Tool</dt>
        <dd>{connection}</dd>
        {summary && (
          <>
            <dt>Will do</dt>
            <dd>
              <PrivateText text={summary} />
            </dd>
          </>
        )}
        {call && <RequestFacts call={call} />}
        <dt>Why ask</dt>
        <dd>
          <Link className="button-link" to={ACCESS_ROUTES.app(appId)}>
            Access
          </Link>{' '}
          asks for confirmation before this action.
        </dd>
      </dl>
      <footer
        onClickCapture={(event) => {
          // The capture phase runs on the footer before the `onClick` of the buttons, so a click
          // that is stopped here never reaches `reply`.
          ignoreDoubleClick(event);
          ignoreEarlyClick(event);
        }}
      >
        <Button size="sm" disabled={isBusy} onClick={() => reply({ decision: 'denied' })}>
          Don't allow
        </Button>
        <Button variant="primary" size="sm" disabled={isBusy} onClick={() => reply({ decision: 'approved' })}>
          Allow once
        </Button>
      </footer>
      {hasFailed && <ResolveFailure />}
    </section>
  );
}

function QuestionCard({ interaction: { id, title, summary, options } }: CardProps) {
  const { reply, isBusy, hasFailed } = useReply(id);
  // The options and the text field share this one value. Choosing an option writes it into the
  // field, and typing the exact words of an option checks it.
  const [answer, setAnswer] = useUnsentAnswer(id);
  const headingId = useId();
  const fieldId = useId();
  const field = useRef<HTMLInputElement>(null);

  // An answer that is begun in the message would go to the AI as it is.
  useLayoutEffect(() => {
    // Kept in a constant, since the cleanup must not depend on the ref still being set. A layout
    // effect cleans up before the field leaves the document, so the field can still be the active
    // element then.
    const own = field.current!;
    // `:placeholder-shown` matches only while the textarea is empty. A message already begun keeps
    // the focus, and so does anything outside the composer.
    const isMessageEmpty = document.activeElement?.matches('.composer textarea:placeholder-shown');
    if (isMessageEmpty && document.hasFocus()) own.focus({ preventScroll: true });
    return () => {
      if (document.activeElement === own && !own.value) focusMessageField(); // answered elsewhere
    };
  }, []);

  // Enter in the field can submit too, so the condition of the button is checked again. Only the
  // check trims: the answer is passed on with its spaces.
  function submit(event: FormEvent) {
    event.preventDefault();
    if (answer.trim() && !isBusy) reply({ answer });
  }

  return (
    <section className="request" aria-labelledby={headingId}>
      <h2 id={headingId}>
        <PrivateText text={title} />
      </h2>
      {summary && (
        <p className="muted">
          <PrivateText text={summary} />
        </p>
      )}
      <form onSubmit={submit}>
        {options.length > 0 && (
          <div role="radiogroup" aria-labelledby={headingId}>
            {options.map((option) => (
              <label key={option} className="choice">
                <input
                  type="radio"
                  className="check"
                  name={fieldId}
                  checked={answer === option}
                  onChange={() => setAnswer(option)}
                />
                <PrivateText text={option} />
              </label>
            ))}
          </div>
        )}
        <label className={labelClass} htmlFor={fieldId}>
          Your answer
        </label>
        <div className="request-answer">
          <input
            ref={field}
            id={fieldId}
            className={inputClass}
            value={answer}
            onChange={(event) => setAnswer(event.target.value)}
          />
          <Button type="submit" variant="primary" disabled={isBusy || !answer.trim()}>
            Answer
          </Button>
        </div>
      </form>
      {hasFailed && <ResolveFailure />}
    </section>
  );
}

/** An answered request leaves the thread. The user goes on in the message, unless already elsewhere. */
function useReply(id: string) {
  // `resolve` gives a truthy value on success; otherwise the focus stays where it is. By then the
  // card may be gone, and the browser has dropped the focus to `body`, or it is still there with
  // the focus inside `.request`. Focus anywhere else means that the user has moved on.
  const { resolve, ...state } = useResolveInteraction(id);
  async function reply(answer: Pick<InteractionReply, 'answer' | 'decision'>) {
    if ((await resolve(answer)) && document.activeElement?.matches('body, .request *')) focusMessageField();
  }
  return { ...state, reply };
}

function ResolveFailure() {
  return (
    <p className="field-error" role="alert">
      This request is already answered or expired.
    </p>
  );
}
