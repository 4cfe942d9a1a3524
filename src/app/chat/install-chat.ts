import type { AppExecutionService } from '../../capabilities/harness/index.ts';
import { CHAT_DEFINITION, CHAT_REVISION, ChatService } from '../../platform/chat/index.ts';
import type { Connection } from '../../platform/db/index.ts';
import type { AppDefinition } from '../../shared/sdk/index.ts';
import { chatRuns, type ImageLookup } from './chat-runs.ts';

export interface ChatDeps {
  execution: AppExecutionService;
  /** The open `chat.db`. */
  db: Connection;
  imagesOf?: ImageLookup;
  /** Other than usual in tests whose execution service lacks the chat's tools. */
  definition?: AppDefinition;
}

/** The chat's app stays registered as long as the execution service lives. */
export function installChat({ execution, db, imagesOf, definition = CHAT_DEFINITION }: ChatDeps): ChatService {
  execution.register(definition, CHAT_REVISION);
  return new ChatService(db, chatRuns(execution, imagesOf));
}
