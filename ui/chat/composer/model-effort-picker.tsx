/*
 * Lets the user pick the model and the thinking effort, and mend accounts that stopped working.
 * The button opens a popover with the models of the working accounts as one radio group, a row for
 * each broken account, and the effort control. Picks go straight to the callbacks in the props. A
 * reconnect closes the popover and opens the sign-in dialog, and when that yields a new account,
 * replaceAccount moves the picks over, disconnects the old account and reloads the providers.
 */
import { Check, ChevronDown } from 'lucide-react';
import { AnimatePresence } from 'motion/react';
import { useEffect, useId, useState } from 'react';
import { useNavigate } from 'react-router';
import { useStore } from 'zustand';
import {
  THINKING_LEVEL_DESCRIPTIONS,
  THINKING_LEVEL_LABELS,
  THINKING_LEVELS,
  type ThinkingLevel,
} from '../../../src/shared/models/thinking-levels.ts';
import type { ChatModelList } from '../../../src/shared/sdk/index.ts';
import { AccessStateStore, startAccessState } from '../../access/access-state-store.ts';
import { aiConnections } from '../../access/ai-providers.ts';
import { ProviderSignInDialog } from '../../access/provider-sign-in-dialog.tsx';
import { loadProvidersQuietly, ProviderStore } from '../../access/provider-store.ts';
import { callPlatform } from '../../bridge/calls.ts';
import { Button, SegmentedControl } from '../../kit/index.ts';
import { ComposerPopover } from './composer-popover.tsx';
import { type Account, modelOn, type ReconnectRow, reconnectRows } from './model-choice.ts';

interface ModelEffortPickerProps {
  models: ChatModelList;
  /** The model that the next message goes to. */
  model: string | null;
  effort: ThinkingLevel;
  onPick(ref: string): void;
  /** Told when this account has taken the place of the other. */
  onReplace(connectionId: string, added: Account): void;
  onEffort(level: ThinkingLevel): void;
}

export function ModelEffortPicker(props: ModelEffortPickerProps) {
  const { models, model, effort } = props;
  const [isOpen, setIsOpen] = useState(false);
  // Kept here and not in Choices, which unmounts as the dialog opens and would take the dialog
  // with it.
  const [signingIn, setSigningIn] = useState<ReconnectRow | null>(null);
  // Undefined when no model is set or the list no longer has it; the button then asks for a
  // choice, and its spoken label leaves the effort out.
  const chosen = models.connections.flatMap((group) => group.models).find(({ ref }) => ref === model);
  const name = chosen?.name ?? 'Choose a model';
  const effortLabel = THINKING_LEVEL_LABELS[effort];
  return (
    <div className="composer-anchor model-anchor">
      <Button
        variant="ghost"
        size="sm"
        className="model"
        aria-label={`Model and effort: ${chosen ? `${name}, ${effortLabel}` : name}`}
        title={name}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <span className="ellipsis">{name}</span> <span className="effort">{effortLabel}</span>
        <ChevronDown />
      </Button>
      {isOpen && <Choices {...props} onSignIn={setSigningIn} onClose={() => setIsOpen(false)} />}
      <AnimatePresence>
        {signingIn && (
          <ProviderSignInDialog
            provider={signingIn.provider}
            onClose={(_isSignedIn, newConnectionId) => {
              // The dialog closes at once and the replacement runs on behind it. This handler
              // still holds the row from its own render, so signingIn.connectionId can be read
              // after the reset.
              setSigningIn(null);
              // Without a new connection id there is nothing to swap, so the providers are just
              // loaded again.
              if (newConnectionId) void replaceAccount(signingIn.connectionId, newConnectionId, props);
              else loadProvidersQuietly();
            }}
          />
        )}
      </AnimatePresence>
    </div>
  );
}

/** The sign-in has made a new account, which takes the old one's place. Main does not know a pick before it is sent. */
async function replaceAccount(
  connectionId: string,
  replacedBy: string,
  { model, onPick, onReplace }: ModelEffortPickerProps,
): Promise<void> {
  // If the first call fails, no pick has moved yet. If the disconnect fails, the picks already
  // point to the new account.
  try {
    // Asked for again, since the models in the props need not hold the new account yet.
    const { connections } = await callPlatform('chat.models', {});
    const added = connections.find(({ connection }) => connection === replacedBy); // missing if it offers no model
    // The slash ends the id, so that "ai:xai:2" does not match a model of "ai:xai:21". With
    // "ai:xai:2/b" picked and "ai:xai:3" added, this gives "ai:xai:3/b", or the first model of
    // "ai:xai:3" if it has no "b". A model on some third account gives no pick.
    const pick = added && model?.startsWith(`${connectionId}/`) && modelOn(added, model);
    if (pick) onPick(pick);
    if (added) onReplace(connectionId, added);
    // Also runs when the new account offers no model: it still replaces the old one, though no
    // pick moves.
    await callPlatform('models.disconnect', { connectionId, replacedBy });
  } catch {} // the old account is still listed then
  // Stands after the catch, so the list is refreshed whether the swap worked or not.
  loadProvidersQuietly();
}

interface ChoicesProps extends ModelEffortPickerProps {
  onSignIn(row: ReconnectRow): void;
  onClose(): void;
}

/**
 * Mounted only while the popover is open, so each opening loads the providers and starts the
 * access state anew.
 */
function Choices({ models, model, effort, onPick, onEffort, onSignIn, onClose }: ChoicesProps) {
  // One name for the radios of all accounts makes the browser treat them as a single group, and
  // useId keeps it apart from other groups on the page.
  const name = useId();
  const providers = useStore(ProviderStore, ({ providers }) => providers);
  const access = useStore(AccessStateStore, ({ state }) => state);
  // An account with a connection error leaves the radio list and comes back as a reconnect row. If
  // the current model is on such an account, no radio is checked, while the button still shows the
  // model's name.
  const { groups, reconnect } = reconnectRows(models, providers, aiConnections(access));
  useEffect(() => {
    loadProvidersQuietly();
    // React runs what this returns as the cleanup when the popover closes, so the return has to
    // stay.
    return startAccessState();
  }, []);
  return (
    <ComposerPopover label="Model and effort" className="picker" onClose={onClose}>
      <h2 className="menu-label">Model</h2>
      <div role="radiogroup" aria-label="Model" className="source-rows">
        {groups.flatMap(({ label, models }) =>
          models.map(({ ref, name: modelName }) => (
            <label key={ref} className="menu-item">
              <span className="row-text">
                <b className="row-title ellipsis">{modelName}</b>
                <span className="row-line ellipsis">{label}</span>
              </span>
              <input
                type="radio"
                className="sr-only"
                name={name}
                checked={ref === model}
                onChange={() => onPick(ref)}
                onClick={() => ref === model && onPick(ref)} // in place of a pick whose account is gone
              />
              {ref === model && <Check />}
            </label>
          )),
        )}
      </div>
      {reconnect.map((row) => (
        <Reconnect
          key={row.connectionId}
          row={row}
          onSignIn={() => {
            // An open popover catches Escape on the document before anything inside the page and
            // stops it there, so it has to be gone for the dialog to get that key.
            onClose();
            onSignIn(row);
          }}
        />
      ))}
      <h2 className="menu-label">Effort</h2>
      <SegmentedControl
        aria-label="Effort"
        name={`${name}-effort`}
        value={effort}
        options={THINKING_LEVELS.map((value) => ({ value, label: THINKING_LEVEL_LABELS[value] }))}
        onChange={onEffort}
      />
      <p className="small muted">{THINKING_LEVEL_DESCRIPTIONS[effort]}</p>
    </ComposerPopover>
  );
}

/**
 * A provider that offers OAuth can be mended here through the dialog. For the others the button
 * leads to the Access page.
 */
function Reconnect({ row: { provider, label, fix }, onSignIn }: { row: ReconnectRow; onSignIn(): void }) {
  const navigate = useNavigate();
  return (
    <div className="menu-item">
      <span className="row-text">
        <b className="row-title">{provider.name}</b>
        <span className="row-line">{label} · needs reconnect</span>
        <span className="row-line warning">Sign in again to use</span>
      </span>
      {fix === 'sign-in' ? (
        <Button size="sm" aria-label={`Reconnect ${label}`} onClick={onSignIn}>
          Reconnect
        </Button>
      ) : (
        <Button size="sm" aria-label={`Fix ${label} in Access`} onClick={() => navigate('/access')}>
          Fix in Access
        </Button>
      )}
    </div>
  );
}
