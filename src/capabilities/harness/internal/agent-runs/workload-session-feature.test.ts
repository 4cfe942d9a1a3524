/*
 * Tests agent sessions through an opened harness whose model is scripted. Each test gets a folder,
 * a model and a harness of its own, held in variables that the helpers read at the time of the
 * call. Runs go through the harness itself, while thinking levels are set through the platform
 * entry, as the settings would do it. Results are judged by the model's answers and by the row
 * counts of the chat database.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'node:test';
import { openHarness, TEST_APP, type TestHarness } from '../../../../app/agents/testing-harness.ts';
import type { EntryCaller } from '../../../../platform/registry/index.ts';
import { formatModelRef } from '../../../../shared/models/model-ref.ts';
import type { ThinkingLevel } from '../../../../shared/models/thinking-levels.ts';
import type { ThinkingSnapshot } from '../../../../shared/platform-contracts/harness.ts';
import { answer, type ScriptedModel, scriptedModel } from '../../testing.ts';
import type { WorkloadProfile } from '../workload-profile.ts';

let folder: string;
let model: ScriptedModel;
let opened: TestHarness;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'workload-sessions-'));
  model = scriptedModel({ models: [{ id: 'thinker', reasoning: true }] });
  opened = await openHarness(folder, model);
});
// The harness is closed before the folder that it works in is removed.
afterEach(async () => {
  await opened[Symbol.asyncDispose]();
  rmSync(folder, { recursive: true });
});

const profileOf = (appId: string, rest: Partial<WorkloadProfile> = {}): WorkloadProfile => ({
  id: `${appId}:main`,
  appId,
  systemPrompt: 'You work.',
  tools: [],
  activeToolNames: [],
  piiPolicy: 'redact',
  ...rest,
});
const profile = profileOf(TEST_APP.id);
const request = (rest = {}) => ({ profile, message: 'Go', model: formatModelRef(model), ...rest });

async function finishedRun(rest = {}) {
  // The model answers with the reasoning level that it was asked for, so the output text of a run
  // tells the level it ran at.
  model.answers((_context, options) => answer(options?.reasoning ?? 'off'));
  const { agentSessionId, done } = await opened.harness.start(request(rest));
  return { agentSessionId, ...(await done) };
}

/**
 * Asks for the database at each call, since a test may have replaced the opened harness. The
 * plucked result is the bare number, not a row.
 */
const count = (table: string) => opened.databases.chat.get().prepare(`SELECT count(*) FROM ${table}`).pluck().get();

const ui: EntryCaller = { kind: 'ui', appId: null };
function setThinking(profileId: string, level: string): ThinkingSnapshot {
  const entry = opened.entries.platform.get('harness.setThinking');
  assert.ok(entry?.kind === 'mutate');
  return entry.run({ profileId, level }, ui, '1');
}

test('a run is refused before anything is written', async () => {
  const { harness, access } = opened;
  await assert.rejects(harness.start(request({ model: 'thinker' })), { message: "Invalid model reference 'thinker'" });
  // The empty model is invalid too, so this message shows that the session is looked up before the
  // model.
  await assert.rejects(harness.resume({ ...request({ model: '' }), agentSessionId: 'none' }), {
    message: "Unknown agent session 'none'",
  });
  assert.equal((await harness.modelPicker(TEST_APP.id)).connections.length, 1);
  access.setLevel(TEST_APP.id, model.connection, 'ai.use', 'off');
  assert.deepEqual(await harness.modelPicker(TEST_APP.id), { connections: [] });
  await assert.rejects(harness.start(request()), {
    message: 'Notes needs an AI connection. Turn one on in Access.',
  });
  // Covers all three refusals above: neither a bad reference, an unknown session nor a missing
  // connection leaves a row.
  assert.equal(count('agent_sessions'), 0);
});

test("a run thinks at the host's level, else at the user's, else at the profile's", async () => {
  const thinks = async (rest = {}) => (await finishedRun(rest)).outputText;
  const low = profileOf(TEST_APP.id, { thinkingLevel: 'low' });
  assert.equal(await thinks(), 'off');
  assert.equal(await thinks({ profile: low }), 'low');

  // The runs above needed no registration, but a level can be chosen only for a listed profile.
  const { unregister } = opened.harness.registerProfiles([low]);
  const { profiles } = setThinking(low.id, 'high');
  assert.deepEqual(profiles, [
    { id: 'notes:main', appId: 'notes', name: 'main', selectedThinkingLevel: 'high', piiPolicy: 'redact' },
  ]);
  assert.equal(await thinks({ profile: low }), 'high');
  assert.equal(await thinks({ profile: low, thinkingLevel: 'medium' satisfies ThinkingLevel }), 'medium');

  const refused = (userMessage: string) => ({ code: 'invalid_args', userMessage });
  // Both arguments are wrong, and the level is the one reported because it is checked first.
  assert.throws(() => setThinking('none', 'huge'), refused("Unknown thinking level 'huge'"));
  unregister();
  assert.throws(() => setThinking(low.id, 'low'), refused("Unknown workload profile 'notes:main'"));
});

test('profiles are listed all or none', () => {
  const { harness } = opened;
  const [first, second] = [profileOf('a'), profileOf('b')];
  // The third profile fails after two were added, and those two must be taken out again. Otherwise
  // the next registration of the same pair would fail as a duplicate.
  assert.throws(() => harness.registerProfiles([first, second, first]), {
    message: "Duplicate workload profile 'a:main'",
  });
  const { unregister } = harness.registerProfiles([first, second]);
  unregister();
  harness.registerProfiles([first]);
  // The first call emptied the handle's list, so this one removes nothing, although 'a:main' is
  // registered again by another call.
  unregister();
  assert.equal(setThinking(first.id, 'low').profiles.length, 1);
});

test("an app's sessions and levels go with it, and only its own", async () => {
  const { harness, access } = opened;
  // The id 'note' is the beginning of 'notes', so a deletion by a prefix that is too short would
  // also hit the other app.
  access.register({ apps: [{ ...TEST_APP, id: 'note' }] });
  const other = profileOf('note');
  harness.registerProfiles([profile, other]);
  setThinking(profile.id, 'low');
  setThinking(other.id, 'low');
  await finishedRun();
  await finishedRun({ profile: other });
  // Holds the model's answer back, so that the run is still going when its app is discarded.
  const { promise, resolve } = Promise.withResolvers<void>();
  model.answers(() => promise.then(() => answer('Never read')));
  const open = await harness.start(request({ profile: other })); // a discard ends it
  await harness.discardApp('note');
  assert.equal((await open.done).state, 'cancelled');
  resolve();
  // Three sessions were started, one for 'notes' and two for 'note', so one row is left in each
  // table.
  assert.deepEqual([count('agent_sessions'), count('agent_session_runs'), count('sessions')], [1, 1, 1]);
  const levels = setThinking(profile.id, 'low').profiles.map((it) => it.selectedThinkingLevel);
  // The 'low' chosen for the profile of 'note' is gone, and as that profile names no level it
  // falls back to 'off'.
  assert.deepEqual(levels, ['low', 'off']);
  // The session went with its app, and discarding it once more must simply return.
  await harness.discard(open.agentSessionId);
});

test('a session goes on after a restart', async () => {
  const { agentSessionId } = await finishedRun();
  await opened[Symbol.asyncDispose]();
  // Opens the same folder again. Assigning the variable lets the cleanup after the test close this
  // harness instead of the old one.
  opened = await openHarness(folder, model);
  model.answers((context) => answer(context.messages.map(({ role }) => role).join(' ')));
  const run = await opened.harness.resume({ ...request({ message: ['One', 'Two'] }), agentSessionId });
  // The system prompt, 'Go' and its answer come from before the restart, and 'One' and 'Two'
  // follow as two separate user messages.
  assert.equal((await run.done).outputText, 'system user assistant user user');
});
