import { AnimatePresence } from 'motion/react';
import { useRef, useState } from 'react';
import { useStore } from 'zustand';
import type { ConnectionView } from '../../src/shared/access-state.ts';
import { Button } from '../kit/index.ts';
import { connectionProvider } from './ai-providers.ts';
import { ApiKeyForm } from './api-key-form.tsx';
import { ProviderSignInDialog } from './provider-sign-in-dialog.tsx';
import { ProviderStore } from './provider-store.ts';

/** Connects the account anew, in the way in which it was connected. That makes a new connection, to replace this one. */
export function ReconnectAiAccount({
  connection: { id, authKind },
  onConnected,
}: {
  connection: ConnectionView;
  onConnected(connectionId: string): void;
}) {
  const provider = useStore(ProviderStore, (it) => it.providers.find((one) => one.id === connectionProvider(id)));
  const opener = useRef<HTMLButtonElement>(null);
  const [isConnecting, setIsConnecting] = useState(false);
  const hasKey = authKind === 'api_key';
  if (!provider) return null;

  function close(connectionId?: string) {
    opener.current?.focus(); // unless the user has left the page while the key was saved
    setIsConnecting(false);
    if (connectionId) onConnected(connectionId);
  }

  return (
    <div>
      <Button ref={opener} size="sm" onClick={() => setIsConnecting(true)}>
        Reconnect account
      </Button>
      {isConnecting && hasKey && <ApiKeyForm provider={provider} onClose={close} />}
      <p className="footnote">Reconnect keeps its app Access, schedules and chats. Disconnect does not.</p>
      <AnimatePresence>
        {isConnecting && !hasKey && (
          <ProviderSignInDialog provider={provider} onClose={(_isSignedIn, connectionId) => close(connectionId)} />
        )}
      </AnimatePresence>
    </div>
  );
}
