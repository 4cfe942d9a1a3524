/*
 * Checks how titles are cleaned and shortened, and which eight tabs remain when a chat has more.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { snapshotTabs, tabTitle } from './tab-list.ts';

/**
 * Length counts whole characters, though each thumb takes two UTF-16 units: 120 pass unchanged,
 * while 121 become 119 and an ellipsis.
 */
const titles: [name: string, raw: string, title: string][] = [
  ['a blank one', ' \u{feff}\n', 'Untitled page'],
  ['one with space around it', ' News\u2028', 'News'],
  ['the longest', '👍'.repeat(120), '👍'.repeat(120)],
  ['a longer one', '👍'.repeat(121), `${'👍'.repeat(119)}…`],
];

for (const [name, raw, title] of titles) {
  test(`a tab's title: ${name}`, () => assert.equal(tabTitle(raw), title));
}

/**
 * Tabs that matter take their places first. With 9 and 10 needed, 8 - 2 = 6 places go to tabs 1 to
 * 6; one tab that matters twice leaves seven. The order stays that of the chat.
 */
const lists: { name: string; count: number; watched: string | null; agent: string | null; shown: string }[] = [
  { name: 'eight tabs', count: 8, watched: '8', agent: null, shown: '1 2 3 4 5 6 7 8' },
  { name: 'the first of more', count: 10, watched: null, agent: null, shown: '1 2 3 4 5 6 7 8' },
  { name: 'the last two, which matter', count: 10, watched: '10', agent: '9', shown: '1 2 3 4 5 6 9 10' },
  { name: 'the last one, which matters twice', count: 10, watched: '10', agent: '10', shown: '1 2 3 4 5 6 7 10' },
  { name: 'one that matters among the first', count: 10, watched: '2', agent: '9', shown: '1 2 3 4 5 6 7 9' },
];

for (const { name, count, watched, agent, shown } of lists) {
  test(`a phone can choose from ${name}`, () => {
    const owned = Array.from({ length: count }, (_, index) => ({ tabId: `${index + 1}`, title: 'Tab' }));
    const tabs = snapshotTabs(owned, watched, agent);
    assert.equal(tabs.map(({ id }) => id).join(' '), shown);
    // `find` gives undefined where no tab is marked, hence the change from null.
    assert.deepEqual(
      [tabs.find((it) => it.watched)?.id, tabs.find((it) => it.agent)?.id],
      [watched ?? undefined, agent ?? undefined],
    );
  });
}
