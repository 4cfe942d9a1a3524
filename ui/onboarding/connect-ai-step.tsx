/*
 * Lets the user connect an AI account during onboarding, by a provider's sign-in or by an API key,
 * or put it off. The connected accounts come from the access store and the provider states from
 * the provider store; onboardingAiRows joins them into rows. Local state only says which dialog is
 * open. The first account's name switches the whole screen: with one, the list becomes compact,
 * the key and skip choices go, and Continue is enabled.
 */
import { AnimatePresence } from 'motion/react';
import { type CSSProperties, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import type { ProviderStatus } from '../../src/shared/platform-contracts/models.ts';
import { AccessStateStore, startAccessState } from '../access/access-state-store.ts';
import { PROVIDER_MARKS } from '../access/ai-providers.ts';
import { ProviderSignInDialog } from '../access/provider-sign-in-dialog.tsx';
import { loadProviders, ProviderStore } from '../access/provider-store.ts';
import { UiLogger } from '../app/ui-logger.ts';
import { Badge, Button, classNames } from '../kit/index.ts';
import { type AiRow, onboardingAiRows } from './ai-rows.ts';
import { ApiKeyDialog } from './api-key-dialog.tsx';
import { OnboardingNotice } from './onboarding-notice.tsx';
import type { AccountScreen, Go } from './onboarding-screens.ts';
import { SkipAiStep } from './skip-ai-step.tsx';

const log = UiLogger('onboarding');

/**
 * Returns nothing on purpose, since it is also passed to useEffect, which takes a returned value
 * for a cleanup function and cannot use a promise. A failure is only logged, and the screen stays
 * usable.
 */
function refreshProviders(): void {
  loadProviders().catch(() => log.warn('provider states unavailable'));
}

export function ConnectAiStep({ screen, email, go }: { screen: AccountScreen; email: string | null; go: Go }) {
  const access = useStore(AccessStateStore, ({ state }) => state);
  const providers = useStore(ProviderStore, ({ providers }) => providers);
  // The provider as it was when its button was pressed; null keeps the dialog closed. A later
  // refresh of the store does not replace it.
  const [signingIn, setSigningIn] = useState<ProviderStatus | null>(null);
  const [isAddingKey, setIsAddingKey] = useState(false);
  // Passed as it is, so a function that it returns runs as the cleanup when the step goes away.
  useEffect(startAccessState, []);
  useEffect(refreshProviders, []);

  // Comes before the check of the access state, so this screen need not wait for it. Both early
  // returns have to stay below the hooks, which React needs in the same order at each render.
  if (screen === 'skip') return <SkipAiStep onBack={() => go('connect')} onContinue={() => go('ready')} />;
  // Shows just the heading until the accounts are known; otherwise a user with an account would
  // first see the screen for those without one.
  if (!access) return <h2 aria-busy>Connect an AI account</h2>;

  const { extra, featured, firstName } = onboardingAiRows(access, providers);
  return (
    <>
      {!firstName && email && <p className="small muted">Signed in as {email}</p>}
      <h2>Connect an AI account</h2>
      <p className="muted">
        {firstName
          ? `${firstName} is connected. Add another, or continue.`
          : 'Zivra uses an AI account you already have. Pick one to start. You can add more later in Access.'}
      </p>
      <ul className={firstName ? 'list' : 'boxes'}>
        {[...extra, ...featured].map((row) => (
          <AiProviderRow key={row.id} row={row} onConnect={setSigningIn} />
        ))}
        {!firstName && (
          <li className="row box-dashed">
            <span className="row-text">
              <b className="row-title">Use an API key</b>
              <span className="row-line">Paste a key from Anthropic, OpenAI or Google</span>
            </span>
            <Button size="sm" onClick={() => setIsAddingKey(true)}>
              Add key
            </Button>
          </li>
        )}
      </ul>
      {!firstName && (
        <OnboardingNotice tone="green">
          Zivra hides names, numbers and addresses before a message goes to the AI account.
        </OnboardingNotice>
      )}
      <footer>
        {firstName ? (
          <span />
        ) : (
          <Button variant="ghost" onClick={() => go('skip')}>
            Do this later
          </Button>
        )}
        <Button variant="primary" disabled={!firstName} onClick={() => go('ready')}>
          Continue
        </Button>
      </footer>
      <AnimatePresence>
        {signingIn && (
          <ProviderSignInDialog
            provider={signingIn}
            onClose={() => {
              setSigningIn(null);
              // Runs however the dialog was closed, because the sign-in may have changed the state
              // of the provider.
              refreshProviders();
            }}
          />
        )}
        {isAddingKey && <ApiKeyDialog providers={providers} onClose={() => setIsAddingKey(false)} />}
      </AnimatePresence>
    </>
  );
}

/**
 * A connected row shows a badge and needs no provider, which is why extra rows can come without
 * one. Any other row has a button that stays disabled until the state of its provider is there.
 */
function AiProviderRow({ row, onConnect }: { row: AiRow; onConnect(provider: ProviderStatus): void }) {
  const { providerId, name, line, isConnected, provider } = row;
  // An extra account can belong to a provider that has no mark; it then gets the first letter of
  // its name in a muted colour.
  const { mark, color } = PROVIDER_MARKS[providerId] ?? { mark: name[0], color: 'var(--text-muted)' };
  return (
    <li className="row">
      <span className="tile provider" style={{ '--mark': color } as CSSProperties} aria-hidden>
        {mark}
      </span>
      <span className="row-text">
        <b className="row-title">{name}</b>
        {/* Only an address can be too long to be shown whole. */}
        <span className={classNames('row-line', isConnected && 'ellipsis')} title={line}>
          {line}
        </span>
      </span>
      {isConnected ? (
        <Badge tone="green">Connected</Badge>
      ) : (
        <Button
          size="sm"
          aria-label={`Connect ${name}`}
          disabled={!provider}
          onClick={() => provider && onConnect(provider)}
        >
          Connect
        </Button>
      )}
    </li>
  );
}
