export { CHAT_ACCESS_APP, CHAT_APP_ID } from './access-app.ts';
