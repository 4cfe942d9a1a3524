export { CHAT_ACCESS_APP, CHAT_APP_ID } from './internal/access-app.ts';
export { type ChatMessage, ChatService, type StepImage } from './internal/chat-service.ts';
export { CHAT_DEFINITION, CHAT_PROFILE, CHAT_REVISION } from './internal/definition.ts';
export { ChatFileRequests, type FileRequest } from './internal/file-requests.ts';
export { ChatFileTransfers } from './internal/file-transfers.ts';
export type { ChatRunsPort } from './internal/runs-port.ts';
export { callPhrase } from './internal/tool-phrases.ts';
