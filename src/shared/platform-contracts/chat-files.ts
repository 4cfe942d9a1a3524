import { fileRetryArgs, fileSendView, fileWatchArgs, fileWatchResult } from '../chat/file-send.ts';
import { mutate, subscribe } from '../sdk/contract.ts';

/** The files that a chat sends to a paired phone. */
export const chatFileContracts = {
  'chat.fileRequest': subscribe(fileWatchArgs, fileWatchResult, 'latest'),
  'chat.retryFile': mutate(fileRetryArgs, fileSendView),
};
