import type { AppExecutionService } from '../../capabilities/harness/index.ts';
import { CHAT_DEFINITION, CHAT_REVISION, ChatService } from '../../platform/chat/index.ts';
import type { Connection } from '../../platform/db/index.ts';
import { chatRuns, type ImageLookup } from './chat-runs.ts';

export interface ChatDeps {
  execution: AppExecutionService;
  /** The open `chat.db`. */
  db: Connection;
  /** The tools that there are. The chat does without those whose module is missing. */
  tools(): ReadonlyMap<string, unknown>;
  imagesOf?: ImageLookup;
}

/** The chat's app stays registered as long as the execution service lives. */
export function installChat({ execution, db, tools, imagesOf }: ChatDeps): ChatService {
  const available = tools();
  const profiles = CHAT_DEFINITION.profiles.map((profile) => ({
    ...profile,
    tools: profile.tools.filter((name) => available.has(name)),
  }));
  execution.register({ ...CHAT_DEFINITION, profiles }, CHAT_REVISION);
  return new ChatService(db, chatRuns(execution, imagesOf));
}
