/*
 * Handles the parts of a Lever form that the generic actions cannot, above all the location field
 * that suggests places as one types. Selecting types a search, waits for fresh suggestions,
 * presses the matching row and reads the value back. The page functions run on the control through
 * the bridge, and other widgets fall through to the generic code.
 */
import { normalizeName } from '../../../../../shared/normalize-name.ts';
import type { AdapterAction, FormAdapter } from '../form-adapter.ts';
import { GENERIC_ACTIONS, genericReadOptions } from '../generic-actions.ts';
import { readTarget } from '../read-target.ts';
import {
  clearFilterIfPresent,
  focusSelectNode,
  matchPlace,
  placeOfProfile,
  placeSearches,
  poll,
  SELECT_ALL,
} from '../widgets/index.ts';
import {
  clickLocationSuggestionNode,
  findFileUploadTargetsNode,
  readLocationNode,
  readLocationSuggestionsNode,
} from './actions.page.js';
import { controlSelector } from './apply-page.ts';

const VERIFY_TIMEOUT_MS = 1_000;

/** The question for the location only takes a place that the page suggests, and it suggests to nothing but real keys. */
export const leverSelect: AdapterAction = async (env, item, target) => {
  if (target?.widget !== 'typeahead') return GENERIC_ACTIONS.select(env, item, target);
  const { bridge, profile, signal } = env;
  const name = JSON.stringify(target.label);
  const id = target.backendId ?? item.backendId;
  if (id === undefined) throw new Error(`Could not resolve the location control for ${name}`);
  const place = placeOfProfile(item.value, profile);
  // Nothing back from the page counts as no suggestions.
  const offered = async () => ((await bridge.callOnRef(id, readLocationSuggestionsNode)) ?? []) as string[];
  const suggestionsFor = async (text: string) => {
    signal?.throwIfAborted();
    const old = String(await offered()); // they stay until the new ones come
    await bridge.callOnRef(id, focusSelectNode);
    await bridge.keyboardPress(SELECT_ALL);
    await bridge.keyboardType(text);
    // A list counts only if it has rows, equals the previous reading and differs from the old one.
    // So neither a half-filled list nor the leftovers of the last search are taken.
    const isNew = (now: string[], last?: string[]) =>
      now.length > 0 && String(now) === String(last) && String(now) !== old;
    return poll(offered, isNew, { signal });
  };
  try {
    let seen = 0;
    // Each search text is tried until one brings a match. A miss moves on to the next, and seen
    // adds up the rows for the error message.
    for (const text of placeSearches(place)) {
      const suggestions = await suggestionsFor(text);
      seen += suggestions.length;
      const index = matchPlace(suggestions, place);
      if (index < 0) continue;
      // The index fits because the page function filters its rows just as the reading one does. It
      // gives false if the row has gone meanwhile.
      if (!(await bridge.callOnRef(id, clickLocationSuggestionNode, index))) {
        throw new Error(`Could not select a suggestion for ${name}`);
      }
      const wanted = normalizeName(suggestions[index]!);
      const read = async () => ((await bridge.callOnRef(id, readLocationNode)) ?? '') as string;
      const isTaken = (text: string) => normalizeName(text) === wanted;
      // The reading stays empty until the page has stored a chosen place, so the typed text alone
      // cannot pass as confirmed.
      const actualValue = await poll(read, isTaken, { signal, limitMs: VERIFY_TIMEOUT_MS });
      if (!isTaken(actualValue)) throw new Error(`Could not confirm the selected location for ${name}`);
      return { actualValue };
    }
    // With no rows at all the message ends after the name; otherwise it says "matched for" and
    // gives the count.
    const count = ` matched for ${name} (${seen} suggestions)`;
    throw new Error(`No location suggestion${seen === 0 ? ` for ${name}` : count}`);
  } catch (error) {
    // An aborted run leaves here, before anything more is done to the page.
    signal?.throwIfAborted();
    await bridge.callOnRef(id, focusSelectNode);
    await clearFilterIfPresent(bridge, id); // or it would pass for an answer
    throw error;
  }
};

/**
 * Suggestions depend on what is typed, so there is no fixed list to give.
 */
export const leverReadOptions: FormAdapter['readOptions'] = async (bridge, target, label) =>
  target?.widget === 'typeahead' ? [] : genericReadOptions(bridge, target, label);

export const leverUploadTargets: FormAdapter['uploadTargets'] = async (bridge) => {
  const inputs = ((await bridge.evaluate(findFileUploadTargetsNode)) ?? []) as { name: string; label: string }[];
  return inputs
    .filter(({ name }) => name !== '')
    .map(({ name, label }) => ({ refId: name, label, css: controlSelector(name) }));
};

export const leverReadValue: NonNullable<FormAdapter['readValue']> = async (bridge, target) => {
  const { widget, backendId } = target;
  if (widget !== 'typeahead' || backendId === undefined) return readTarget(bridge, target);
  // Text that was typed but not chosen from the suggestions reads as empty.
  return ((await bridge.callOnRef(backendId, readLocationNode)) as string | undefined) ?? '';
};
