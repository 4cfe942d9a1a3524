export { interactionEntries } from './internal/entries.ts';
export type {
  ApprovalOutcome,
  ApprovalRequest,
  CallApprovalPrompt,
  QuestionRequest,
  RunInteractions,
} from './internal/interaction-service.ts';
export { InteractionService } from './internal/interaction-service.ts';
