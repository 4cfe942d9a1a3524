import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import type { ProviderStatus } from '../../../src/shared/platform-contracts/models.ts';
import type { ChatModelList } from '../../../src/shared/sdk/index.ts';
import { ProviderStore } from '../../access/provider-store.ts';
import { callPlatform } from '../../bridge/calls.ts';

/** The models that the chat may use; none before they are known. Read again when an AI account comes, goes or breaks. */
export function useChatModels(): ChatModelList | undefined {
  const [models, setModels] = useState<ChatModelList>();
  const accounts = useStore(ProviderStore, ({ providers }) => providers.map(accountsOf).join('|'));
  // biome-ignore lint/correctness/useExhaustiveDependencies: the accounts decide what the entry answers
  useEffect(() => {
    let isCurrent = true;
    callPlatform('chat.models', {}).then(
      (list) => isCurrent && setModels(list),
      () => {}, // the last list stays
    );
    return () => {
      isCurrent = false;
    };
  }, [accounts]);
  return models;
}

function accountsOf({ id, connections, connectionErrors }: ProviderStatus): string {
  return [id, connections, connectionErrors.map(({ connectionId }) => connectionId).join()].join(':');
}
