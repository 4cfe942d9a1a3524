/*
 * Renders the steps of the install dialog: review, access, progress, and then success or failure.
 * The steps keep no install state of their own; they draw what they are given and report clicks
 * through callbacks. The access choices are held by the caller and pass through `AccessStep` as a
 * whole object on each change. Since one step replaces another in the same place, each step
 * filters clicks that were aimed at the buttons before it.
 */
import { Check } from 'lucide-react';
import type { MouseEvent, ReactNode } from 'react';
import { Link } from 'react-router';
import type { AccessState } from '../../src/shared/access-state.ts';
import type { AppSummary, InstallPreview } from '../../src/shared/platform-contracts/apps.ts';
import { ACCESS_ROUTES } from '../access/access-routes.ts';
import type { Access } from '../access/use-access-state.ts';
import {
  Button,
  buttonClass,
  Failure,
  ignoreDoubleClick,
  Loading,
  Spinner,
  Switch,
  useIgnoreEarlyClick,
} from '../kit/index.ts';
import { shortRevision } from './app-texts.ts';
import { type AccessChoices, describeAppDataUse, isInUse, requestedConnectors } from './install-access.ts';
import type { AppInstall } from './use-app-install.ts';

/** The content scrolls, the buttons stay. Those of the next step may lie in the same place. */
function Step({
  buttons,
  onButtonClick = ignoreDoubleClick,
  ...content
}: {
  /**
   * Reaches the scrolling element through the spread, together with `role` and `tabIndex`.
   */
  children: ReactNode;
  buttons: ReactNode;
  /** Before the button itself. */
  onButtonClick?(event: MouseEvent): void;
  role?: 'status';
  tabIndex?: 0;
}) {
  // The handler sits on the footer in the capture phase, so it sees a click before any button in
  // it does and can stop it there. By default that keeps the second half of a double click on
  // "Continue" from pressing "Install app".
  return (
    <>
      <div {...content} className="install-content" />
      <footer onClickCapture={onButtonClick}>{buttons}</footer>
    </>
  );
}

/**
 * Shows the facts of the package before anything is installed. The size is rounded up, so 1,025
 * bytes read as 2 KiB and a small package never shows as 0.
 */
export function ReviewStep({
  preview: { views, scriptCount, schedules, revision, byteLength },
  updating,
  description,
  onCancel,
  onContinue,
}: {
  preview: InstallPreview;
  updating: boolean;
  description: string | undefined;
  onCancel(): void;
  onContinue(): void;
}) {
  // An undefined count leaves the part out altogether, while a count of 0 is shown as "0
  // functions".
  const functions = scriptCount === undefined ? '' : ` · ${scriptCount} functions`;
  return (
    <Step
      tabIndex={0} // the keys scroll the text, which holds nothing else to focus
      buttons={
        <>
          <Button onClick={onCancel}>Cancel</Button>
          <Button variant="primary" onClick={onContinue}>
            Continue
          </Button>
        </>
      }
    >
      {description && <p>{description}</p>}
      <div className="what">
        <b>What gets installed</b>
        <p>{`${views.length} views${functions} · ${schedules.length} schedules`}</p>
        <p className="mono muted">{`Version ${shortRevision(revision)} · ${Math.ceil(byteLength / 1024)} KiB`}</p>
      </div>
      <p className="small muted">
        The app runs on this computer. Nothing is turned on until you allow it in the next step.
      </p>
      {updating && (
        <p className="small muted">Saved records stay. Open views close, running work stops, and schedules pause.</p>
      )}
      {schedules.map(({ name, cron, timeZone }) => (
        <p key={name} className="small muted">{`${name}: ${cron} · ${timeZone} · Starts paused`}</p>
      ))}
      <p className="small muted">This review expires in five minutes.</p>
    </Step>
  );
}

/**
 * Lets the user turn connectors off before the install. Installing stays disabled until the access
 * state is there, because the list of switches is worked out from it. If reading ended without a
 * state, the step offers a retry instead of the loading line.
 */
export function AccessStep({
  access: { state: access, hasEnded, watchAgain },
  preview,
  updating,
  choices,
  onChoices,
  onBack,
  onInstall,
}: {
  access: Access;
  preview: InstallPreview;
  updating: boolean;
  /**
   * Holds only the switches that differ from how they stood at first; `accessEdits` reads a
   * missing entry as "not changed by the user".
   */
  choices: AccessChoices;
  onChoices(choices: AccessChoices): void;
  onBack(): void;
  onInstall(): void;
}) {
  // Also empty while access is unread, so the line about no shared resources checks `access` too.
  const connectors = access ? requestedConnectors(access, preview) : [];
  return (
    <Step
      buttons={
        <>
          <Button onClick={onBack}>Back</Button>
          <Button variant="primary" disabled={!access} onClick={onInstall}>
            {updating ? 'Update app' : 'Install app'}
          </Button>
        </>
      }
    >
      <p className="small muted">
        Turn off anything you do not want. New resources use their Ask defaults. Existing Access settings stay unless
        you change a resource here.
      </p>
      {!access && !hasEnded && <Loading>Loading access…</Loading>}
      {!access && hasEnded && <Failure onRetry={watchAgain}>Access could not be read.</Failure>}
      {connectors.length > 0 && access && (
        <ul className="list">
          {connectors.map(({ id, name, description }) => {
            // For an installed app this is false only if all its levels for the connector are off.
            // A connector without levels counts as on, as it does for a new app.
            const atFirst = isInUse(access, preview, id);
            // Switching back to the first position stores undefined, not a value. With `atFirst`
            // true, the first click stores false and the second removes the choice again. Storing
            // true there would make an update reset levels that the user never meant to change,
            // such as "allow" to "ask".
            const isOn = choices[id] ?? atFirst;
            return (
              <li key={id} className="row">
                <span className="row-text">
                  <b className="row-title">{name}</b>
                  <span className="row-line">{description}</span>
                </span>
                <Switch
                  aria-label={`Use ${name}`}
                  checked={isOn}
                  onChange={() => onChoices({ ...choices, [id]: isOn === atFirst ? !isOn : undefined })}
                />
              </li>
            );
          })}
        </ul>
      )}
      {access && connectors.length === 0 && <p>No shared resources requested.</p>}
      {access && preview.uses.length > 0 && (
        <>
          <h4 className="list-label">Other apps' data</h4>
          {preview.uses.map((use) => (
            <p key={use.connection} className="small">
              {describeAppDataUse(access, use)}
            </p>
          ))}
        </>
      )}
      <p className="small toned tone-green">Its schedules start paused.</p>
    </Step>
  );
}

/**
 * Follows a running install. The first two lines are fixed as done, since a preview exists only
 * for a package that was read. `app` completes the third line, and `isApplyingAccess` starts the
 * fourth and moves the bar from 50 to 75. Closing the window is separate from canceling.
 */
export function InstallingStep({ install, onClose }: { install: AppInstall; onClose(): void }) {
  const { app, isApplyingAccess, isCanceling, isCancelRefused, note, cancel } = install;
  // Canceling ends as soon as there is an app, and is not offered again while a request is under
  // way or after one was refused.
  const isCancelable = !app && !isCanceling && !isCancelRefused;
  return (
    <Step
      role="status"
      buttons={
        <>
          <Button aria-disabled={!isCancelable} onClick={cancel}>
            {isCanceling ? 'Canceling…' : 'Cancel install'}
          </Button>
          <Button onClick={onClose}>Close</Button>
        </>
      }
    >
      <ul className="progress-lines">
        <ProgressLine state="done">Loaded the package</ProgressLine>
        <ProgressLine state="done">Checked the package</ProgressLine>
        <ProgressLine state={app ? 'done' : 'active'}>
          {app ? 'Set up views and functions' : 'Setting up views and functions'}
        </ProgressLine>
        <ProgressLine state={isApplyingAccess ? 'active' : 'waiting'}>Applying your Access choices</ProgressLine>
      </ul>
      <progress className="progress" aria-label="Installation progress" value={isApplyingAccess ? 75 : 50} max={100} />
      <p className="small muted">You can close this window. Installation will continue on this computer.</p>
      {note && <p className="small">{note}</p>}
    </Step>
  );
}

/**
 * The state picks both the class and the mark: an empty `i` for waiting, a spinner for active, a
 * check for done.
 */
function ProgressLine({ state, children }: { state: 'done' | 'active' | 'waiting'; children: string }) {
  return (
    <li className={`progress-${state}`}>
      {state === 'waiting' && <i />}
      {state === 'active' && (
        <span className="tile round tone-accent">
          <Spinner />
        </span>
      )}
      {state === 'done' && (
        <span className="tile round tone-green">
          <Check />
        </span>
      )}
      {children}
    </li>
  );
}

/**
 * Sums up the result and links onward. It does without `Step`, as its links are part of the
 * content, and so it puts the click filter on them itself.
 */
export function ReadyStep({
  access,
  preview,
  app,
  onClose,
}: {
  /**
   * Null leaves the list of levels empty; the links still work, as they need only the preview and
   * the app.
   */
  access: AccessState | null;
  preview: InstallPreview;
  app: AppSummary | null;
  onClose(): void;
}) {
  // Lists every connector the app has in the access state, not just those the package asked for.
  const used = access?.apps.find(({ id }) => id === preview.id)?.connectors ?? [];
  // Without an app or without views there is nothing to open, and the "Open app" link is left out.
  const [firstView] = app?.views ?? [];
  const ignoreEarlyClick = useIgnoreEarlyClick(); // meant for "Cancel install"
  return (
    <div className="install-content">
      <p className="small muted">{preview.schedules.length} schedules added, all paused.</p>
      <ul className="small levels-set">
        {used.map(({ connectorId, rows }) => {
          // Gathers the levels of all connections and actions and names each once: ask, ask, allow
          // becomes "ask, allow". No actions at all reads "Off".
          const levels = new Set(rows.flatMap(({ actions }) => actions.map(({ level }) => level)));
          return (
            <li key={connectorId}>
              <span>{access?.connectors.find(({ id }) => id === connectorId)?.name}: </span>
              {[...levels].join(', ') || 'Off'}
            </li>
          );
        })}
      </ul>
      <div className="ready-links" onClickCapture={ignoreEarlyClick}>
        {firstView && (
          <Link className={buttonClass('primary')} to={`/apps/${preview.id}/${firstView.name}`} onClick={onClose}>
            Open app
          </Link>
        )}
        <Link className={buttonClass()} to={ACCESS_ROUTES.app(preview.id)} onClick={onClose}>
          Review access
        </Link>
        <Link className={buttonClass()} to="/apps/schedules/main" onClick={onClose}>
          See schedules
        </Link>
      </div>
    </div>
  );
}

/**
 * Replaces the default double click filter of `Step`, because here the step changes by itself when
 * the install fails, not through a click of the user.
 */
export function FailedStep({
  install: { app, error },
  onClose,
  onTryAgain,
}: {
  install: AppInstall;
  onClose(): void;
  onTryAgain(): void;
}) {
  const ignoreEarlyClick = useIgnoreEarlyClick(); // meant for "Cancel install" or "Close"
  return (
    <Step
      onButtonClick={ignoreEarlyClick}
      buttons={
        <>
          <Button onClick={onClose}>Close</Button>
          <Button variant="primary" onClick={onTryAgain}>
            Try again
          </Button>
        </>
      }
    >
      <p className="notice tone-red" role="alert">
        {error}
      </p>
      <p className="small muted">{whatToDo(app)}</p>
    </Step>
  );
}

/**
 * Tells how far the install got. Without an app the outcome is unknown here, so the text sends the
 * user to look first. With one, "unavailable" means it was saved but did not start; in any other
 * state the app is in place and only its access is left to check.
 */
function whatToDo(app: AppSummary | null): string {
  if (!app) return 'Check Apps before you try again.';
  return app.state === 'unavailable'
    ? 'The app is saved but could not start. Check Apps before use.'
    : 'The app is installed. Check its Access settings before use.';
}
