/*
 * Checks which models of a provider's list are offered and which one leads. Most cases use small
 * made-up lists, and one runs over the library's real lists, so an update of the library can make
 * that one fail.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { builtinProviders } from '@earendil-works/pi-ai/providers/all';
import { isWorkloadModel, type ListedModel, offeredModels } from './offered-models.ts';
import { ALLOWED_PROVIDERS } from './providers.ts';

/**
 * The defaults pass as a model for runs, so a case states only what it is about. The id follows
 * from the name, 'M 5.5' giving 'm-5.5'.
 */
function model(name: string, output: number, more: Partial<ListedModel> = {}): ListedModel {
  return {
    id: name.toLowerCase().replaceAll(' ', '-'),
    name,
    input: ['text', 'image'],
    contextWindow: 200_000,
    reasoning: true,
    cost: { input: 1, output, cacheRead: 0, cacheWrite: 0 },
    ...more,
  };
}

/**
 * In the first case 'M 4' at 30 and 'M 10 Large' at 80 are above the price limit of 25, and 'M 10
 * Nano' at 0.5 is below 1. That leaves 5.5 and 10, and 10 wins. 'Olive' contains 'live' only
 * inside a word, so it stays.
 */
const cases: { name: string; listed: ListedModel[]; offered: string[] }[] = [
  {
    name: 'the newest generation leads, in its everyday size, and the others keep their order',
    listed: [model('M 4', 30), model('M 5.5', 10), model('M 10 Large', 80), model('M 10', 12), model('M 10 Nano', 0.5)],
    offered: ['M 10', 'M 4', 'M 5.5', 'M 10 Large', 'M 10 Nano'],
  },
  {
    name: 'neither an unfinished model leads nor one for program code or without reasoning',
    listed: [
      model('M 9 Preview', 10),
      model('M 9 Code', 10),
      model('M 9 Plain', 10, { reasoning: false }),
      model('M 8', 9),
    ],
    offered: ['M 8', 'M 9 Preview', 'M 9 Code', 'M 9 Plain'],
  },
  {
    name: 'a size or a date in a name is no generation',
    listed: [model('M 27B', 10), model('M 20261231', 10), model('M 2', 5)],
    offered: ['M 2', 'M 27B', 'M 20261231'],
  },
  {
    name: 'of a router, a maker that the user knows leads',
    listed: [model('Else 99', 10, { id: 'else/99' }), model('Claude 5', 10, { id: 'anthropic/claude-5' })],
    offered: ['Claude 5', 'Else 99'],
  },
  {
    name: 'what takes no chat is not offered',
    listed: [
      ...['Realtime', 'Live', 'Image', 'TTS', 'Deep Research', 'Embedding', 'Computer Use'].map((it) => model(it, 10)),
      model('Olive', 0),
    ],
    offered: ['Olive'],
  },
];

for (const { name, listed, offered } of cases) {
  test(name, () =>
    assert.deepEqual(
      offeredModels(listed).map((it) => it.name),
      offered,
    ),
  );
}

test('every provider on offer begins with a finished model that reasons', () => {
  for (const { id } of ALLOWED_PROVIDERS) {
    const [first] = offeredModels(
      builtinProviders()
        .find((it) => it.id === id)!
        .getModels(),
    );
    assert.ok(first?.reasoning, id);
    // Small, fast and unfinished variants must not be where a new user starts.
    assert.doesNotMatch(first.id, /preview|research|turbo|-(mini|nano|lite)/, id);
  }
});

test('a model for runs sees images and holds 128,000 tokens', () => {
  assert.equal(isWorkloadModel({ input: ['text', 'image'], contextWindow: 128_000 }), true);
  // One token below the limit, which itself still counts as enough.
  assert.equal(isWorkloadModel({ input: ['text', 'image'], contextWindow: 127_999 }), false);
  assert.equal(isWorkloadModel({ input: ['text'], contextWindow: 1_000_000 }), false);
});
