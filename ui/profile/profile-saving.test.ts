/*
 * Checks loading and saving against a fake of the main process that holds one record and refuses a
 * save with an outdated version. Hooks in `beforeSave` change that record or throw just before a
 * save is examined, which stages conflicts and failures at a fixed point. Assertions compare what
 * is stored with what the page shows.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import type { AppClient } from '../../src/shared/sdk/client/app-client.ts';
import type { ProfileField, UserProfile } from '../../src/shared/sdk/index.ts';
import { RegistryError } from '../../src/shared/sdk/registry-error.ts';
import { loadProfile, saveProfile } from './profile-saving.ts';
import { ProfileSaveState, ProfileStore, resetProfileStore } from './profile-stores.ts';

const text = (id: string, value: unknown): ProfileField => {
  return { id, profileId: '1', label: id, fieldType: 'text', value, piiType: null, options: null, sortOrder: 0 };
};

let stored: UserProfile;
let versionsSeen: number[];
/** What happens in main before the next save is taken. */
let beforeSave: (() => void)[];

/** Answers later, as main does, with records of its own. */
const client = {
  cap: {
    async call(name: string, args: { profile: UserProfile; expectedVersion: number }) {
      // Yields before answering, so edits made in the same turn find a save in progress, as they
      // would in the running app.
      await new Promise(setImmediate);
      if (name === 'profile.get') return { profile: structuredClone(stored) };
      // Recorded before the check, so refused attempts count too.
      versionsSeen.push(args.expectedVersion);
      // Takes one hook per attempt, and a retry takes the next. A hook that throws makes the save
      // fail.
      beforeSave.shift()?.();
      if (args.expectedVersion !== stored.version) {
        throw new RegistryError('invalid_args', 'Profile changed. Reload before saving.');
      }
      stored = { ...structuredClone(args.profile), version: stored.version + 1 };
      return structuredClone(stored);
    },
  },
} as unknown as AppClient;

const values = ({ fields }: UserProfile) => Object.fromEntries(fields.map(({ id, value }) => [id, value]));
const shown = () => ProfileStore.getState().profile!;

function edit(id: string, value: unknown): Promise<unknown> {
  // Builds on what is shown, so edits made in a row add up without waiting for a save.
  const fields = shown().fields.map((it) => (it.id === id ? { ...it, value } : it));
  return saveProfile(client, { ...shown(), fields });
}

function storeElsewhere(id: string, value: unknown): void {
  const fields = stored.fields.filter((it) => it.id !== id);
  // Null removes the field; another value replaces it at the end of the list. The version rises
  // either way, so a save already under way is refused.
  stored = { ...stored, version: stored.version + 1, fields: value === null ? fields : [...fields, text(id, value)] };
}

beforeEach(async () => {
  const fields = [text('name', ''), text('city', 'Oslo'), text('jobs', [{ id: 'a', title: 'Cook', company: 'Inn' }])];
  stored = { id: '1', createdAt: '', updatedAt: '', version: 4, fields };
  versionsSeen = [];
  beforeSave = [];
  resetProfileStore();
  await loadProfile(client);
});

test('what is typed during a save is shown at once and goes with the next one', async () => {
  const saves = ['A', 'Av', 'Ave', 'Aver', 'Avery'].map((value) => edit('name', value));
  assert.equal(values(shown()).name, 'Avery');
  await Promise.all(saves);
  // The first save carries 'A' with version 4. The other four edits arrive while it runs and leave
  // together with version 5.
  assert.deepEqual([values(stored).name, versionsSeen], ['Avery', [4, 5]]);
  assert.equal(ProfileSaveState.getState(), 'saved');
});

test('what others have stored meanwhile stays beside what the user changes', async () => {
  // Each hook spoils one attempt: versions 4, 5 and 6 are refused, and the fourth attempt succeeds
  // with 7.
  beforeSave = [
    () => storeElsewhere('city', 'Bergen'),
    () => storeElsewhere('jobs', [{ id: 'a', title: 'Cook', company: 'Hotel' }, { id: 'b' }]),
    () => storeElsewhere('name', null),
  ];
  await Promise.all([edit('name', 'Avery'), edit('jobs', [{ id: 'a', title: 'Chef', company: 'Inn' }])]);
  // Title comes from the user and company from the others, since each side changed a different
  // one. The name returns because the user wrote in it after it was loaded.
  const expected = { name: 'Avery', city: 'Bergen', jobs: [{ id: 'a', title: 'Chef', company: 'Hotel' }, { id: 'b' }] };
  assert.deepEqual([values(stored), values(shown())], [expected, expected]);
});

test('after a failure the changes stay and go with the next save', async () => {
  const fail = (code: string) => () => {
    throw new RegistryError(code, 'No.');
  };
  // The second code is also that of a version conflict; as the version has not moved, it must
  // still surface as a failure.
  for (const code of ['unavailable', 'invalid_args']) {
    beforeSave = [fail(code)];
    await assert.rejects(edit('name', code), { code });
    assert.deepEqual([values(shown()).name, ProfileSaveState.getState()], [code, 'error']);
  }
  await loadProfile(client); // as when the user comes back to the page
  await edit('city', 'Bodø');
  // Spreading the stored values leaves just name and city to be compared.
  assert.deepEqual(values(stored), { ...values(stored), name: 'invalid_args', city: 'Bodø' });
});

test('the last changes of a closed view are stored, and the next one waits to read them', async () => {
  const saves = [edit('name', 'A'), edit('name', 'Avery')];
  // Closes the view while both edits are unsaved; the load below has to wait for them.
  resetProfileStore();
  const next = loadProfile(client);
  await Promise.all(saves);
  // The old view's saves no longer touch the stores, and the new load is still waiting for its
  // answer.
  assert.deepEqual([ProfileStore.getState().profile, ProfileSaveState.getState()], [null, 'idle']);
  await next;
  assert.deepEqual([values(stored).name, values(shown()).name], ['Avery', 'Avery']);
});
