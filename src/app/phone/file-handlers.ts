/*
 * Lets a phone list, fetch and acknowledge the files that a chat sent to it, and upload its own.
 * The fingerprint of the peer goes into each lookup, so the phone cannot name another one. The
 * list is a stream that is read anew when the files or the chats change.
 */
import type { RemoteHandlers } from '../../platform/ingress/remote/index.ts';
import { EntryError } from '../../platform/registry/index.ts';
import { anyChange } from '../../shared/listeners.ts';
import { calls, streams } from './limits.ts';
import type { RemoteHandlerSources } from './sources.ts';

type FileEntries = 'chat.files' | 'chat.file' | 'chat.fileReceived' | 'chat.upload';

/** Files that a chat sends to this phone, and files from it. */
export function fileHandlers({ chat, files, uploads }: RemoteHandlerSources): Pick<RemoteHandlers, FileEntries> {
  return {
    'chat.files': {
      ...streams(20, 4),
      open({ conversationId }, { fingerprint }, emit, end) {
        const read = () => {
          chat.get(conversationId, 1); // an unknown chat has no files
          return { files: files.forConversation(conversationId, fingerprint) };
        };
        // Runs after the stream has opened, when the chat may be gone. An error then ends the
        // stream instead of reaching whoever made the change.
        const next = () => {
          try {
            return read();
          } catch (error) {
            // Unsubscribes first, so no later change emits into a stream that has ended.
            stop();
            end(error instanceof EntryError && error.code === 'not_found' ? 'unavailable' : 'internal');
            return null;
          }
        };
        // Passes the function and not its value, so the list is read when `emit` calls it.
        const send = () => emit(next);
        // Read before subscribing: an unknown chat throws here and leaves no listener behind.
        const initial = read();
        const stop = anyChange(files, chat)(send);
        return { initial, close: stop, resynced: send };
      },
    },
    'chat.file': {
      ...calls(1_200),
      read: ({ conversationId, fileId, offset }, { fingerprint }) =>
        files.chunk(conversationId, fileId, fingerprint, offset),
    },
    'chat.fileReceived': {
      ...calls(120, 2_048),
      run: ({ conversationId, fileId, sha256 }, { fingerprint }) =>
        files.acknowledge(conversationId, fileId, fingerprint, sha256),
    },
    'chat.upload': { ...calls(300), run: (args, { fingerprint, minor }) => uploads.upload(fingerprint, args, minor) },
  };
}
