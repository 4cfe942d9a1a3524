/*
 * Lets the user turn an app on or off and remove it. Removal takes two parts: the "Remove…" button
 * in `ManageApp` only sets a flag through `setAskingToRemove`, and `RemovalQuestion` does the
 * removing or clears the flag. Both get the same `AppActions`, so a running action disables the
 * buttons that would start another.
 */
import { Trash2 } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react';
import type { AppSummary } from '../../src/shared/platform-contracts/apps.ts';
import { Button, ignoreDoubleClick, moveFocusInto, Spinner } from '../kit/index.ts';
import { Panel } from './panel.tsx';
import type { AppActions } from './use-app-actions.ts';

/**
 * An app whose wanted state is "removed" gets only a retry, which calls `remove` directly without
 * asking again. Otherwise removal is offered for imported apps alone.
 */
export function ManageApp({ app, actions }: { app: AppSummary; actions: AppActions }) {
  const { isBusy, enable, disable, remove, setAskingToRemove } = actions;
  // Every other state offers "Turn on", including "unavailable". While the app is loading or
  // stopping, the button is marked disabled until the state settles.
  const isReady = app.state === 'ready';
  const isChanging = app.state === 'loading' || app.state === 'stopping';
  const switchLabel = isReady ? 'Turn off' : 'Turn on';
  return (
    <Panel title="Manage">
      {app.desiredState === 'removed' ? (
        <ManageRow title="Remove" text="Removal did not finish.">
          <Button size="sm" aria-disabled={isBusy} onClick={remove}>
            Retry removal
          </Button>
        </ManageRow>
      ) : (
        <>
          <ManageRow
            title={switchLabel}
            text={isReady ? 'Stops its schedules. Keeps the app and its data.' : 'Starts the app again.'}
          >
            <Button size="sm" aria-disabled={isBusy || isChanging} onClick={isReady ? disable : enable}>
              {switchLabel}
            </Button>
          </ManageRow>
          {app.source === 'imported' && (
            <ManageRow title="Remove" text="Deletes the app and its data from this computer.">
              <Button variant="danger-outline" size="sm" onClick={() => setAskingToRemove(true)}>
                Remove…
              </Button>
            </ManageRow>
          )}
        </>
      )}
    </Panel>
  );
}

function ManageRow({ title, text, children }: { title: string; text: string; children: ReactNode }) {
  return (
    // The first click may have put "Turn on" in the place of "Turn off".
    <div className="manage-row" onClickCapture={ignoreDoubleClick}>
      <div>
        <b>{title}</b>
        <p>{text}</p>
      </div>
      {children}
    </div>
  );
}

export function RemovalQuestion({
  name,
  actions: { isBusy, remove, setAskingToRemove },
}: {
  name: string;
  actions: AppActions;
}) {
  const question = useRef<HTMLElement>(null);
  // Runs after the section is mounted, so the ref is set. "nearest" scrolls only as far as needed,
  // and not at all if the question is already in view. What `moveFocusInto` returns goes to React
  // as the cleanup.
  useEffect(() => {
    question.current!.scrollIntoView({ block: 'nearest' });
    return moveFocusInto(question.current!);
  }, []);
  const keep = () => setAskingToRemove(false);
  // Key presses bubble up from the buttons, so Escape keeps the app wherever the focus is within
  // the section.
  const keepOnEscape = ({ key }: KeyboardEvent) => {
    if (key === 'Escape') keep();
  };
  return (
    <section
      ref={question}
      tabIndex={-1}
      className="card confirm"
      aria-label="Confirm removal"
      onKeyDown={keepOnEscape}
      onClickCapture={ignoreDoubleClick} // the page may have moved it under the pointer
    >
      <span className="tile tone-red round">
        <Trash2 />
      </span>
      <p className="row-text">
        Delete {name} and all its data? Its saved data, run history, schedules and access settings are deleted. You
        cannot undo this.
      </p>
      <Button size="sm" onClick={keep}>
        Keep app
      </Button>
      <Button variant="danger" size="sm" icon={isBusy && <Spinner />} aria-disabled={isBusy} onClick={remove}>
        Remove app
      </Button>
    </section>
  );
}
