const MAX_TABS = 8;
const MAX_TITLE = 120;

/** A tab of a chat. */
export interface OwnedTab {
  tabId: string;
  title: string;
}

export interface LiveTab {
  id: string;
  title: string;
  /** The phone sees this one. */
  watched: boolean;
  /** The agent works in this one. */
  agent: boolean;
}

/** The tabs that a phone can choose from. The one that it sees and the one of the agent are always there. */
export function snapshotTabs(owned: readonly OwnedTab[], watchedId: string | null, agentId: string | null): LiveTab[] {
  const tabs = owned.map(({ tabId: id, title }) => ({
    ...{ id, title: tabTitle(title), watched: id === watchedId, agent: id === agentId },
  }));
  const isNeeded = ({ watched, agent }: LiveTab) => watched || agent;
  let room = MAX_TABS - tabs.filter(isNeeded).length;
  return tabs.filter((tab) => isNeeded(tab) || room-- > 0);
}

export function tabTitle(raw: string): string {
  const characters = [...raw.trim().toWellFormed()];
  if (characters.length === 0) return 'Untitled page';
  return characters.length <= MAX_TITLE ? characters.join('') : `${characters.slice(0, MAX_TITLE - 1).join('')}…`;
}
