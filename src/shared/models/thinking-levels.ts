/**
 * The levels a user can choose, weakest first. The agent toolkit also knows `minimal` and `xhigh`; both would only
 * double a neighbour here.
 */
export const THINKING_LEVELS = ['off', 'low', 'medium', 'high', 'max'] as const;
export type ThinkingLevel = (typeof THINKING_LEVELS)[number];

export const THINKING_LEVEL_LABELS: Record<ThinkingLevel, string> = {
  off: 'Off',
  low: 'Low',
  medium: 'Medium',
  high: 'High',
  max: 'Max',
};

export const THINKING_LEVEL_DESCRIPTIONS: Record<ThinkingLevel, string> = {
  off: 'Answers at once, with no thinking',
  low: 'Quick thinking for simple asks',
  medium: 'A balance of speed and thinking',
  high: 'More thinking for hard tasks',
  max: 'The most thinking. Slowest',
};

export function isThinkingLevel(value: unknown): value is ThinkingLevel {
  return THINKING_LEVELS.some((level) => level === value);
}
