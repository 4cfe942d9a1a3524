/*
 * Offers the provider of an existing AI connection once more, through the same item that the
 * dialog for adding accounts uses. The provider comes from the id of the connection and the store.
 */
import { useState } from 'react';
import { useStore } from 'zustand';
import type { AccessState } from '../../src/shared/access-state.ts';
import { connectionProvider, providerRows } from './ai-providers.ts';
import { ProviderItem } from './provider-item.tsx';
import { ProviderStore } from './provider-store.ts';

/** Adds another account of the provider that this one belongs to. */
export function AnotherAiAccount({ access, connectionId }: { access: AccessState; connectionId: string }) {
  const provider = useStore(ProviderStore, (it) =>
    it.providers.find(({ id }) => id === connectionProvider(connectionId)),
  );
  const [isEnteringKey, setIsEnteringKey] = useState(false);
  // A list of one provider gives one row, with the count and button for it. Until the store holds
  // the provider there is no row, and nothing is shown.
  const [row] = provider ? providerRows(access, [provider]) : [];
  if (!provider || !row) return null;
  return (
    <ul className="list another-account" aria-label="Add another account">
      <ProviderItem
        title="Add another account"
        row={row}
        provider={provider}
        isEnteringKey={isEnteringKey}
        onEnterKey={setIsEnteringKey}
      />
    </ul>
  );
}
