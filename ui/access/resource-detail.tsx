/*
 * Shows one connection of the access state and runs the calls that change it. ResourceDetail
 * resolves the id from the route, and ResourceView joins the resource with what
 * useConnectionSource reports about its problem, account and ending. Setting the default,
 * replacing an AI account and disconnecting go through run, which keeps one running action and one
 * error for the page. Reconnecting by browser sign-in goes past run to the accounts store, whose
 * state then drives that button.
 */
import { type ReactNode, useRef, useState } from 'react';
import { Navigate, useNavigate, useParams } from 'react-router';
import { useStore } from 'zustand';
import type { AccessState } from '../../src/shared/access-state.ts';
import { aiAccountLabel } from '../../src/shared/models/ai-connection.ts';
import { callPlatform } from '../bridge/calls.ts';
import { failureText } from '../bridge/failure-text.ts';
import { Badge, Button, Spinner, useIsMounted } from '../kit/index.ts';
import { ConnectorIcon } from './access-icons.tsx';
import { ACCESS_ROUTES } from './access-routes.ts';
import { AccessBackLink, AccessErrorLine, AccessStaticRow } from './access-rows.tsx';
import { setDefaultConnection } from './access-state-store.ts';
import { AccountsStore, startAccountSignIn } from './accounts-store.ts';
import { AnotherAiAccount } from './another-ai-account.tsx';
import { type ConnectionSource, useConnectionSource } from './connection-source.ts';
import { connectionTitle, findResource, type Resource } from './connections.ts';
import { ReconnectAiAccount } from './reconnect-ai-account.tsx';
import { ResourceApps } from './resource-apps.tsx';
import { findResourceSet, setKeyOfConnection } from './resource-groups.ts';

/**
 * Names the call in progress, so that a button changes its text only for its own action: 'default'
 * alters the text of Set as default and leaves that of Disconnect as it was.
 */
type Action = 'default' | 'reconnect' | 'disconnect';

export function ResourceDetail({ access }: { access: AccessState }) {
  const { connectionId = '' } = useParams();
  const resource = findResource(access, connectionId);
  // Also the way out when the connection vanishes from the access state while its page is open.
  // With replace, the dead address leaves the history, so Back does not run into this redirect
  // again.
  if (!resource) return <Navigate to={ACCESS_ROUTES.resources} replace />;
  // The key remounts the view when the route moves to another connection, so that a running action
  // or an error of the previous one is not carried over.
  return <ResourceView key={connectionId} access={access} resource={resource} />;
}

/** One connection: where it comes from, what may use it, and how it ends. */
function ResourceView({ access, resource }: { access: AccessState; resource: Resource }) {
  const { connector, connection } = resource;
  const source = useConnectionSource(resource);
  const navigate = useNavigate();
  const [running, setRunning] = useState<Action | null>(null);
  const [error, setError] = useState<string | null>(null);
  const isShown = useIsMounted();

  // Does not reject when the call fails: the failure ends as text in the error line, which is why
  // the click handlers need not catch anything.
  async function run(action: Action, call: () => Promise<unknown>) {
    setRunning(action);
    setError(null);
    try {
      // Has to settle before the navigation below. A failed disconnect jumps to the catch, and the
      // user stays on this page with the error.
      await call();
      // The user may have gone elsewhere meanwhile.
      if (action === 'disconnect' && isShown.current) navigate(ACCESS_ROUTES.resources, { replace: true });
    } catch (failure) {
      setError(failureText(failure, 'This did not work. Try again.'));
    } finally {
      setRunning(null);
    }
  }

  // Finds the set that holds this connection, for the back link. A connection with a row of its
  // own has no set, and the link then leads to Resources. No problem finder is passed, as only the
  // key and title of the set are read here.
  const setKey = setKeyOfConnection(access, connection.id);
  const set = setKey === null ? null : findResourceSet(access, setKey);
  // Three cases follow from it. Without an ending the connection counts as built in and gets a
  // footnote in place of the button. An ending without disconnect shows the button disabled, and
  // one with disconnect lets the button run it.
  const { ending } = source;
  return (
    <>
      <AccessBackLink
        path={set ? ACCESS_ROUTES.set(set.key) : ACCESS_ROUTES.resources}
        label={set?.title ?? 'Resources'}
      />
      <AccessStaticRow
        icon={<ConnectorIcon connector={connector} hasProblem={Boolean(source.problem)} isLarge />}
        title={connectionTitle(resource)}
        line={connector.id === 'ai' ? `AI · ${aiAccountLabel(connection)}` : connector.description}
      />
      <AccessErrorLine text={error} />
      <ResourceFacts
        resource={resource}
        source={source}
        isSettingDefault={running === 'default'}
        onSetDefault={() => run('default', () => setDefaultConnection(connection.id, access.policyVersion))}
      />
      <ResourceApps access={access} resource={resource} />
      {connector.id === 'ai' && <AnotherAiAccount access={access} connectionId={connection.id} />}
      {/* Takes the focus on from a button that its own dialog has done away with. */}
      <div className="page-actions" tabIndex={-1}>
        {source.account?.state === 'reconnect' && source.accountProvider?.canSignIn && (
          <ReconnectAccount providerId={source.accountProvider.id} />
        )}
        {connector.id === 'ai' && source.problem && (
          <ReconnectAiAccount
            connection={connection}
            onConnected={(replacedBy) =>
              run('reconnect', () => callPlatform('models.disconnect', { connectionId: connection.id, replacedBy }))
            }
          />
        )}
        {ending ? (
          <div>
            <Button
              size="sm"
              variant="danger-outline"
              disabled={!ending.disconnect}
              aria-disabled={running === 'disconnect'}
              onClick={() => ending.disconnect && run('disconnect', ending.disconnect)}
            >
              {running === 'disconnect' ? 'Disconnecting…' : ending.label}
            </Button>
            {ending.note && <p className="footnote">{ending.note}</p>}
          </div>
        ) : (
          <p className="footnote">Built in. It is always connected.</p>
        )}
      </div>
    </>
  );
}

function ResourceFacts({
  resource: { connector, connection },
  source: { problem, nativeSource },
  isSettingDefault,
  onSetDefault,
}: {
  resource: Resource;
  /**
   * The problem has three states: undefined shows the spinner, null shows Connected, and a text is
   * shown as what is wrong. A plain truth test would merge the first two.
   */
  source: ConnectionSource;
  isSettingDefault: boolean;
  onSetDefault(): void;
}) {
  const { plan, authKind, owner, isDefault } = connection;
  const facts = useRef<HTMLUListElement>(null);
  // The Selected badge replaces the button once isDefault turns true, and focus would be lost with
  // the button. The list takes it first, which its tabIndex of -1 permits without a stop in the
  // Tab order. The button is inside the list, so the ref is set whenever this runs.
  function setDefault() {
    facts.current!.focus(); // the button goes once it is done
    onSetDefault();
  }
  return (
    <ul ref={facts} tabIndex={-1} className="list facts-list">
      <Fact label="Status">
        {problem === undefined && (
          <span className="loading">
            <Spinner />
          </span>
        )}
        {problem === null && <Badge tone="green">Connected</Badge>}
        {problem && <span className="row-problem">{problem}</span>}
      </Fact>
      {connection.account && <Fact label="Account">{connection.account}</Fact>}
      {nativeSource && <Fact label="Connected with">System permission on this device</Fact>}
      {plan && <Fact label="Plan">{plan}</Fact>}
      {authKind && (
        <Fact label="Connected with">
          {connector.id !== 'ai' ? 'Browser sign-in' : authKind === 'api_key' ? 'API key' : 'Subscription'}
        </Fact>
      )}
      {connector.add === 'sign-in' && connector.canSetDefault && owner === 'user' && (
        <Fact label="Default">
          {isDefault ? (
            <Badge tone="green">Selected</Badge>
          ) : (
            <Button size="sm" aria-disabled={isSettingDefault} onClick={setDefault}>
              {isSettingDefault ? 'Setting default…' : 'Set as default'}
            </Button>
          )}
        </Fact>
      )}
    </ul>
  );
}

function Fact({ label, children }: { label: string; children: ReactNode }) {
  return (
    <li className="row fact">
      <span className="row-text muted">{label}</span>
      <span>{children}</span>
    </li>
  );
}

function ReconnectAccount({ providerId }: { providerId: string }) {
  // Without a snapshot, storageAvailable reads as undefined, so the button stays disabled until
  // one is there.
  const { snapshot, statusError, starting, canceling } = useStore(AccountsStore);
  // Holds for a waiting sign-in of any provider, since the provider is not compared with
  // providerId.
  const isWaiting = snapshot?.signIn?.state === 'waiting';
  return (
    <div>
      <Button
        size="sm"
        disabled={statusError !== null || !snapshot?.storageAvailable}
        aria-disabled={starting || canceling || isWaiting}
        onClick={() => startAccountSignIn(providerId)}
      >
        Reconnect account
      </Button>
      <p className="footnote">
        Choose the same account to keep its app Access. A different account adds new resources.
      </p>
    </div>
  );
}
