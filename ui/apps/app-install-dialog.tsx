/*
 * Leads through an installation in one modal: review, access, installing, then ready or error.
 * `useAppInstall` owns the step and the work, and the dialog picks the matching body and head for
 * it. The access choices live in the dialog, above the steps that come and go. After an error the
 * user either repeats the installation with the same choices or, where the preview must be
 * reviewed again, asks the caller for a new one.
 */
import { Check, CircleAlert, PackagePlus, X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { InstallPreview } from '../../src/shared/platform-contracts/apps.ts';
import { classNames, IconButton, Modal } from '../kit/index.ts';
import { AppsStore, withCleanName } from '../shell/apps-store.ts';
import './app-install.css';
import { useAccessState } from '../access/use-access-state.ts';
import type { AccessChoices } from './install-access.ts';
import { AccessStep, FailedStep, InstallingStep, ReadyStep, ReviewStep } from './install-steps.tsx';
import { type AppInstall, useAppInstall } from './use-app-install.ts';

/** Installs or updates an app once the user has seen what it is and said what it may use. */
export function AppInstallDialog({
  preview,
  updating,
  onClose,
  onReviewAgain,
  sourceLabel = 'Local ZIP · Publisher identity is not verified',
  description,
}: {
  /** Another one needs a fresh dialog. */
  preview: InstallPreview;
  /** An installed app has this id at another revision. */
  updating: boolean;
  onClose(): void;
  /** Closes the dialog and brings a new preview: this one has expired or no longer holds. */
  onReviewAgain(): void;
  sourceLabel?: string;
  description?: string | undefined;
}) {
  const [isUpdate] = useState(updating); // once it is installed, the app has this revision itself
  // Read once when the dialog opens, since a successful installation puts the app into this same
  // store and the answer would turn to true.
  const [wasInstalled] = useState(() => AppsStore.getState().apps.some(({ id }) => id === preview.id)); // at any revision
  const install = useAppInstall(preview, wasInstalled, onClose);
  const access = useAccessState();
  // Kept here so that going back to the review and forward again does not lose what was chosen.
  const [choices, setChoices] = useState<AccessChoices>({});
  const { step } = install;
  // Serves both the first attempt and a retry, and takes the choices as they stand at the latest
  // render.
  const start = () => install.install(choices);
  return (
    <Modal
      aria-label="App review"
      panelClassName={classNames('dialog install', step === 'error' && 'install-failed')}
      onClose={onClose}
    >
      <InstallHead
        install={install}
        name={withCleanName(preview).name}
        updating={isUpdate}
        sourceLabel={sourceLabel}
        onClose={onClose}
      />
      {step === 'review' && (
        <ReviewStep
          preview={preview}
          updating={isUpdate}
          description={description}
          onCancel={onClose}
          onContinue={() => install.goTo('access')}
        />
      )}
      {step === 'access' && (
        <AccessStep
          access={access}
          preview={preview}
          updating={isUpdate}
          choices={choices}
          onChoices={setChoices}
          onBack={() => install.goTo('review')}
          onInstall={start}
        />
      )}
      {step === 'installing' && <InstallingStep install={install} onClose={onClose} />}
      {step === 'ready' && <ReadyStep access={access.state} preview={preview} app={install.app} onClose={onClose} />}
      {step === 'error' && (
        <FailedStep install={install} onClose={onClose} onTryAgain={install.needsReview ? onReviewAgain : start} />
      )}
    </Modal>
  );
}

/**
 * The number fills the bars up to and including it: `access` is 2, so two of three are filled.
 * With null the bars are left out, as the outcome is no step of its own.
 */
const PROGRESS = { review: 1, access: 2, installing: 3, ready: null, error: null };

/**
 * A step with null has no tile in the head, which leaves the heading alone beside the close
 * button.
 */
const TILES = {
  review: { tone: 'tone-accent', icon: <PackagePlus /> },
  access: null,
  installing: null,
  ready: { tone: 'tone-green round', icon: <Check /> },
  error: { tone: 'tone-red round', icon: <CircleAlert /> },
};

function InstallHead({
  install: { step, app },
  name,
  updating,
  sourceLabel,
  onClose,
}: {
  install: AppInstall;
  name: string;
  updating: boolean;
  sourceLabel: string;
  onClose(): void;
}) {
  const heading = useRef<HTMLHeadingElement>(null);
  // The effect also runs when the dialog opens. Comparing with the step seen last keeps it from
  // taking the focus then; it moves to the heading only on a real change of step.
  const lastStep = useRef(step);
  useEffect(() => {
    if (lastStep.current !== step) heading.current!.focus(); // the button that led here is gone
    lastStep.current = step;
  }, [step]);
  const current = PROGRESS[step];
  const tile = TILES[step];
  const titles = {
    review: `${updating ? 'Update' : 'Install'} ${name}`,
    access: `What may ${name} use?`,
    installing: `Installing ${name}`,
    ready: `${name} is installed`,
    error: `${name} ${problemOf(app)}`,
  };
  // Two steps have a line here. The cast lets any step serve as the key, and for the others the
  // result is undefined and no line is drawn.
  const line = { review: sourceLabel, ready: 'Added to Apps and the app rail.' }[step as string];
  return (
    <>
      {current && (
        <span className="install-steps" role="img" aria-label={`Installation step ${current} of 3`}>
          {[1, 2, 3].map((it) => (
            <i key={it} className={it <= current ? 'filled' : undefined} />
          ))}
        </span>
      )}
      <header>
        {tile && <span className={classNames('tile', tile.tone)}>{tile.icon}</span>}
        <div className="row-text">
          <h3 ref={heading} tabIndex={-1}>
            {titles[step]}
          </h3>
          {line && <p className="small muted">{line}</p>}
        </div>
        <IconButton label="Close" icon={<X />} onClick={onClose} />
      </header>
    </>
  );
}

function problemOf(app: AppInstall['app']): string {
  // Without an app the installation itself did not come through; with one, the app is there but
  // its state calls for a look.
  if (!app) return 'installation needs review';
  return app.state === 'unavailable' ? 'needs review' : 'needs Access review';
}
