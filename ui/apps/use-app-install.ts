import { useState } from 'react';
import { type AppSummary, INSTALL_CANCELED, type InstallPreview } from '../../src/shared/platform-contracts/apps.ts';
import { RegistryError } from '../../src/shared/sdk/registry-error.ts';
import { setAccessLevel, turnOffConnector } from '../access/access-state-store.ts';
import { callPlatform } from '../bridge/calls.ts';
import { failureText } from '../bridge/failure-text.ts';
import { useIsMounted } from '../kit/index.ts';
import { type AccessChoices, accessEdits, waitForAppAccess } from './install-access.ts';

export type InstallStep = 'review' | 'access' | 'installing' | 'ready' | 'error';

interface InstallState {
  step: InstallStep;
  /** As main has installed it, also when it could not start. */
  app: AppSummary | null;
  /** Names the attempt while main can still cancel it. */
  operationId: string | null;
  isCanceling: boolean;
  isCancelRefused: boolean;
  isApplyingAccess: boolean;
  /** What became of a cancellation. */
  note: string;
  error: string;
  /** Main takes the package no longer as it was reviewed, however often it is asked. */
  needsReview: boolean;
}

const IDLE = { operationId: null, isCanceling: false, isApplyingAccess: false };
const START: InstallState = {
  ...IDLE,
  step: 'review',
  app: null,
  isCancelRefused: false,
  note: '',
  error: '',
  needsReview: false,
};

export type AppInstall = ReturnType<typeof useAppInstall>;

/** Takes one package from its review to an app whose access is as the user chose. */
export function useAppInstall(preview: InstallPreview, wasInstalled: boolean, onCanceled: () => void) {
  const [state, setState] = useState(START);
  const update = (changes: Partial<InstallState>) => setState((last) => ({ ...last, ...changes }));
  const isOpen = useIsMounted();

  /** Goes on after the dialog has been closed. */
  async function install(choices: AccessChoices) {
    const operationId = crypto.randomUUID();
    update({ step: 'installing', operationId, isCancelRefused: false, note: '', error: '' });
    let app = state.app;
    try {
      app = await bringIn(preview, app, operationId);
      update({ app, operationId: null });
      if (app.state !== 'ready') throw new Error(app.error ?? 'The app needs attention. Check Apps before use.');
      update({ isApplyingAccess: true });
      const access = await waitForAppAccess(app.id);
      for (const edit of accessEdits(access, preview, choices, wasInstalled)) {
        await ('connectorId' in edit ? turnOffConnector(edit) : setAccessLevel(edit));
      }
      update({ ...IDLE, step: 'ready' });
    } catch (failure) {
      const isCanceled = failure instanceof RegistryError && failure.message === INSTALL_CANCELED;
      const needsReview = !app && failure instanceof RegistryError && failure.code === 'invalid_args';
      if (!isCanceled) update({ ...IDLE, step: 'error', error: installErrorText(failure), needsReview });
      else if (isOpen.current) onCanceled();
    }
  }

  async function cancel() {
    const { operationId, isCanceling } = state;
    if (!operationId || isCanceling) return;
    update({ isCanceling: true });
    try {
      const answer = await callPlatform('app.cancelInstall', { operationId });
      if (answer.state === 'cancel_requested') return; // the install itself is refused now
      const note = 'Installation can no longer be canceled. Waiting for the result.';
      update({ isCanceling: false, isCancelRefused: true, note });
    } catch (failure) {
      update({ isCanceling: false, note: failureText(failure, 'Cancellation could not be requested.') });
    }
  }

  return { ...state, goTo: (step: 'review' | 'access') => update({ step }), install, cancel };
}

/** An earlier attempt may have installed the app already, and failed to start it or to set its access. */
async function bringIn(preview: InstallPreview, known: AppSummary | null, operationId: string): Promise<AppSummary> {
  if (!known) return callPlatform('app.install', { token: preview.token, operationId });
  const isStopped = known.state === 'unavailable' && known.desiredState === 'enabled';
  return isStopped ? callPlatform('app.enable', { appId: known.id }) : known;
}

function installErrorText(failure: unknown): string {
  const isDenied = failure instanceof RegistryError && ['unauthorized', 'denied'].includes(failure.message);
  return isDenied
    ? 'This action was not allowed. Check Access, then try again.'
    : failureText(failure, 'Installation failed.');
}
