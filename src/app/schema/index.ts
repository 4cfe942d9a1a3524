export { APPS_SCHEMA, CHAT_SCHEMA, ZIVRA_SCHEMA } from './lists.ts';
export { migrator } from './migrator.ts';
