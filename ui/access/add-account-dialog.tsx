/*
 * Puts the AI providers, the personal account providers and the native sources into one scrolling
 * dialog. The AI part loads its providers when it mounts and reads them from the shared provider
 * store, while the access state tells how many accounts each one already has. The other two lists
 * get nothing passed in.
 */
import { Lock, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import type { AccessState } from '../../src/shared/access-state.ts';
import { Failure, IconButton, Loading, Modal } from '../kit/index.ts';
import { AccessList } from './access-rows.tsx';
import { providerRows } from './ai-providers.ts';
import { NativeSourcesList } from './native-sources-list.tsx';
import { PersonalAccountProviders } from './personal-account-providers.tsx';
import { ProviderItem } from './provider-item.tsx';
import { loadProviders, ProviderStore } from './provider-store.ts';

/** Every account and source that the user can add. */
export function AddAccountDialog({ access, onClose }: { access: AccessState; onClose(): void }) {
  return (
    <Modal aria-label="Add account" panelClassName="dialog dialog-list" onClose={onClose}>
      <header className="dialog-head">
        <h3>Add account</h3>
        <IconButton label="Close Add account" icon={<X />} onClick={onClose} />
      </header>
      <div className="dialog-scroll">
        <AiProviders access={access} />
        <PersonalAccountProviders />
        <NativeSourcesList />
      </div>
      <p className="kept-here">
        <Lock />
        Keys and sign-ins stay on this computer
      </p>
    </Modal>
  );
}

function AiProviders({ access }: { access: AccessState }) {
  const providers = useStore(ProviderStore, (it) => it.providers);
  // Holds one provider id for the whole list, so opening the key form of one row closes that of
  // another.
  const [keyProvider, setKeyProvider] = useState<string | null>(null);
  const [hasFailed, setHasFailed] = useState(false);

  // Serves both the first load and the retry. Clearing the failure first brings the loading text
  // back during a retry.
  function load() {
    setHasFailed(false);
    loadProviders().catch(() => setHasFailed(true));
  }
  useEffect(load, []);

  // Providers that are already in the store stay visible while they load again, so a failed load
  // is shown only when there are none.
  if (providers.length === 0) {
    return hasFailed ? (
      <Failure onRetry={load}>AI accounts could not be read.</Failure>
    ) : (
      <Loading>Loading AI accounts…</Loading>
    );
  }
  // `providerRows` returns one row per provider in the same order, which is why the index can pair
  // them. Sorting or filtering the rows would hand an item the wrong provider.
  return (
    <AccessList label="Available" headingLevel={4}>
      {providerRows(access, providers).map((row, index) => (
        <ProviderItem
          key={row.providerId}
          row={row}
          provider={providers[index]!}
          isEnteringKey={keyProvider === row.providerId}
          onEnterKey={(isEntering) => setKeyProvider(isEntering ? row.providerId : null)}
        />
      ))}
    </AccessList>
  );
}
