import { useEffect, useState } from 'react';
import type { ChatModelList } from '../../../src/shared/sdk/index.ts';
import { callPlatform } from '../../bridge/calls.ts';

/** The models that the chat may use; none before they are known. */
export function useChatModels(): ChatModelList | undefined {
  const [models, setModels] = useState<ChatModelList>();
  useEffect(() => {
    let isShown = true;
    callPlatform('chat.models', {}).then(
      (list) => isShown && setModels(list),
      () => {}, // the last list stays
    );
    return () => {
      isShown = false;
    };
  }, []);
  return models;
}
