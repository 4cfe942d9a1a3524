/*
 * Derives the submission and category types from the page type of the SDK, so that they follow it,
 * and adds the labels, filter choices, key and text search for submissions.
 */
import type { MarketplacePage } from '../../src/shared/sdk/index.ts';

export type Submission = MarketplacePage['submissions'][number];
export type Category = NonNullable<Submission['category']>;
export type CategoryChoice = Category | 'all';

/**
 * The Record type makes a category without a label a type error.
 */
export const MARKETPLACE_CATEGORIES: Record<Category, string> = {
  shopping: 'Shopping',
  productivity: 'Productivity',
  finance: 'Finance',
  health: 'Health',
  other: 'Other',
};

export const categoryFilters: { id: CategoryChoice; label: string }[] = [
  { id: 'all', label: 'All apps' },
  ...(['shopping', 'productivity', 'finance', 'health'] as const).map((id) => ({
    id,
    label: MARKETPLACE_CATEGORIES[id],
  })),
];

export function categoryLabel({ category }: Submission): string {
  return category ? MARKETPLACE_CATEGORIES[category] : 'Not listed';
}

/**
 * Two revisions of one app get different keys, such as a:r1 and a:r2.
 */
export function marketplaceSubmissionKey({ appId, revision }: Submission): string {
  return `${appId}:${revision}`;
}

/**
 * Ignores case, so BUD finds Budget; an empty query matches every submission.
 */
export function matchesQuery({ name, description, actions }: Submission, query: string): boolean {
  const text = [name, description, ...actions].join(' ');
  return text.toLocaleLowerCase().includes(query.toLocaleLowerCase());
}
