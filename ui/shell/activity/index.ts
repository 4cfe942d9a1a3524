export { ActiveScriptsButton } from './active-scripts-button.tsx';
export { PendingRequestItem } from './pending-request-item.tsx';
export { PendingRequestsButton } from './pending-requests-button.tsx';
export { RequestFacts } from './request-facts.tsx';
export { SourceReviewNotice } from './source-review-notice.tsx';
export { addToAnswer, useUnsentAnswer } from './unsent-answers.ts';
export { usePendingInteractions } from './use-pending-interactions.ts';
export { useResolveInteraction } from './use-resolve-interaction.ts';
