export { canonicalJson } from './canonical-json.ts';
export type { EntryContract, EntryTypes } from './contract.ts';
export {
  type AppDefinition,
  type AppSourceReview,
  appDefinitionSchema,
  appSourceReviewSchema,
  appsContracts,
  type LoadedApp,
  loadedAppSchema,
  type MarketplacePage,
  marketplacePageSchema,
} from './contracts/apps.ts';
export { browserContracts, ExtractionResult, type WebsiteRecipe, websiteRecipeSchema } from './contracts/browser.ts';
export { calendarContracts } from './contracts/calendar.ts';
export {
  CHAT_FILE_LIMITS,
  type ChatFileReceipt,
  type ChatFileRef,
  ChatModelList,
  ChatToolRow,
  ConversationSummary,
  ConversationView,
  chatContracts,
  chatFileDigestSchema,
  chatFileReceiptSchema,
  chatFileRefSchema,
  MessageView,
  StepImageRef,
} from './contracts/chat.ts';
export { clipboardContracts } from './contracts/clipboard.ts';
export { clockContracts } from './contracts/clock.ts';
export { filesystemContracts, VfsEntry } from './contracts/filesystem.ts';
export { googleContracts } from './contracts/google.ts';
export { harnessContracts, RunSnapshot, SessionSnapshot } from './contracts/harness.ts';
export { healthContracts } from './contracts/health.ts';
export {
  type InteractionReply,
  InteractionView,
  interactionsContracts,
  type PendingInteraction,
} from './contracts/interactions.ts';
export { notificationsContracts } from './contracts/notifications.ts';
export { ProfileField, profileContracts, UserProfile } from './contracts/profile.ts';
export { RecordOutcome, RecordView, recordsContracts } from './contracts/records.ts';
export { resourcesContracts } from './contracts/resources.ts';
export {
  capScheduleContracts,
  OccurrenceView,
  ScheduledRunView,
  ScheduleTarget,
  ScheduleView,
  schedulesContracts,
  TargetCatalog,
} from './contracts/schedules.ts';
export {
  type ScriptProgress,
  ScriptRunSummary,
  ScriptRunView,
  scriptProgressSchema,
  scriptShellContracts,
  scriptsContracts,
} from './contracts/scripts.ts';
export { webContracts } from './contracts/web.ts';
export { matchesSchema, textLength } from './matches-schema.ts';
export { type Delivery, RegistryError } from './registry-error.ts';
export { CancelOutcome, IdText, LowerUuid, ModelCatalog, RequestKey, ScalarRecord } from './schemas.ts';
export { type CapEntries, CONTRACT_VERSION, capContracts, lookupContract } from './table.ts';
