import type { FileSendView, FileWatchResult } from '../../../src/shared/chat/file-send.ts';
import { watchPlatform } from '../../bridge/calls.ts';
import { useWatched } from '../../bridge/use-watched.ts';

export interface FileRequestLoad {
  /** As it was recorded until the first value arrives; null once the request is gone. */
  file: FileSendView | null;
  error: string;
  loading: boolean;
  refresh(): void;
}

/** Follows the delivery of a file to the phone. */
export function useFileRequest(recorded: FileSendView | null, enabled = true): FileRequestLoad {
  const request = enabled ? recorded : null;
  const { conversationId = '', id: requestId = '' } = request ?? {};
  const watched = useWatched<FileWatchResult>(request && `${conversationId}:${requestId}`, (onValue, onEnd) =>
    watchPlatform('chat.fileRequest', { conversationId, requestId }, onValue, onEnd),
  );
  return {
    file: watched.value ? watched.value.file : request,
    error: watched.hasEnded ? 'The latest delivery status is not available.' : '',
    loading: watched.loading,
    refresh: watched.watchAgain,
  };
}
