import type { AppExecutionService } from '../../capabilities/harness/index.ts';
import { CHAT_APP_ID, CHAT_PROFILE, type ChatRunsPort } from '../../platform/chat/index.ts';
import type { ImagePart } from '../../platform/tool-base/index.ts';

/** What a model may see of the images that a message names. */
export type ImageLookup = (message: string) => Promise<ImagePart[]>;

/** The chat's runs as runs of its app. They have no caller: the chat is a host. */
export function chatRuns(execution: AppExecutionService, imagesOf: ImageLookup = async () => []): ChatRunsPort {
  const prepared = async <Turn extends { model: string; message: string }>(turn: Turn, unread: string[] = []) => {
    // A run that cannot begin would keep the message from the AI for good. Refused, it stays with the user.
    await execution.checkModel(CHAT_APP_ID, turn.model);
    const images: ImagePart[] = [];
    for (const message of [...unread, turn.message]) images.push(...(await imagesOf(message)));
    return images.length > 0 ? { ...turn, images } : turn;
  };
  return {
    async models() {
      const catalog = await execution.models(CHAT_APP_ID);
      const connections = catalog.connections.map(({ connection, label, models }) => ({
        connection,
        label,
        models: models.map(({ ref, name }) => ({ ref, name })),
      }));
      return { default: connections[0]?.models[0]?.ref ?? null, connections };
    },
    start: async (turn) => execution.start(CHAT_APP_ID, { ...(await prepared(turn)), profile: CHAT_PROFILE }),
    continue: async (turn) => execution.continue(CHAT_APP_ID, await prepared(turn, execution.unread(turn.sessionId))),
    input: (runId) => execution.input(CHAT_APP_ID, runId),
    run: (runId) => execution.history(CHAT_APP_ID, runId),
    cancel: (runId) => execution.cancel(CHAT_APP_ID, runId),
    onChange: (listener) => execution.onChange(listener),
    onToolEvent: (listener) => execution.toolEvents.on(ofChat(listener)),
    onThinking: (listener) => execution.toolEvents.onThinking(ofChat(listener)),
  };
}

function ofChat<Event>(listener: (event: Event) => void): (event: Event & { appId: string }) => void {
  return (event) => {
    if (event.appId === CHAT_APP_ID) listener(event);
  };
}
