import {
  ACCESS_LEVELS,
  type AccessLevel,
  type AccessRow,
  type AppView,
  type ConnectorView,
} from '../../src/shared/access-state.ts';
import { counted } from '../chat/counted.ts';
import { appRows } from './connections.ts';

export const LEVELS = [
  { value: 'off', label: 'Off' },
  { value: 'ask', label: 'Ask' },
  { value: 'allow', label: 'Allow' },
] as const satisfies { value: AccessLevel; label: string }[];

type Action = ConnectorView['actions'][number];

/** What one control for several actions can set them to. */
export function commonLevels(actions: Action[]): AccessLevel[] {
  return ACCESS_LEVELS.filter((level) => actions.every(({ levels }) => levels.includes(level)));
}

/** The actions that an app may use on a connection. */
export function rowActions({ actions }: ConnectorView, row: AccessRow): Action[] {
  return actions.filter(({ id }) => row.actions.some(({ actionId }) => actionId === id));
}

export function levelHint({ levels, defaultLevel }: Action): string | null {
  if (levels.length === 2) return 'Off or Allow only';
  return defaultLevel === 'ask' ? 'Asks by default' : null;
}

/** Such as "2 allow · 1 off". */
export function customSummary({ actions }: AccessRow): string {
  return ACCESS_LEVELS.toReversed()
    .map((level) => ({ level, count: actions.filter((it) => it.level === level).length }))
    .filter(({ count }) => count > 0)
    .map(({ level, count }) => `${count} ${level}`)
    .join(' · ');
}

/** How many resources an app uses, and for how many of them it asks. */
export function appUsage(app: AppView): { uses: number; total: number; asks: number } {
  const rows = appRows(app);
  return {
    uses: rows.filter(({ level }) => level !== 'off').length,
    total: rows.length,
    asks: rows.filter(({ owner, actions }) => !owner && actions.some(({ level }) => level === 'ask')).length,
  };
}

export function usageText({ uses, asks }: { uses: number; asks: number }): string {
  if (uses === 0) return 'Uses nothing outside the app';
  return `Uses ${counted(uses, 'resource')}${asks > 0 ? ` · asks for ${asks}` : ''}`;
}

/** Such as "Digest writer" for the profile `digest-writer`. */
export function agentTitle(profileName: string): string {
  const words = profileName.replaceAll('-', ' ');
  return words.charAt(0).toUpperCase() + words.slice(1);
}
