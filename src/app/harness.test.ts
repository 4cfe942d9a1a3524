/*
 * Starts a session, closes the harness and resumes the session with a second harness on the same
 * folder. The second one has to find the earlier messages in what the first left there.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { answer, scriptedModel } from '../capabilities/harness/testing.ts';
import { formatModelRef } from '../shared/models/model-ref.ts';
import { openHarness, TEST_APP } from './testing-harness.ts';

const folder = mkdtempSync(join(tmpdir(), 'harness-'));
after(() => rmSync(folder, { recursive: true }));

const model = scriptedModel();
const profile = {
  id: `${TEST_APP.id}:plain`,
  appId: TEST_APP.id,
  systemPrompt: 'You answer.',
  tools: [],
  activeToolNames: [],
  piiPolicy: 'redact' as const,
};
const request = { profile, message: 'Hi', model: formatModelRef(model) };

test('a session goes on after a restart', async () => {
  // The second answer lists the roles of the messages it gets, so the reply itself shows what was
  // restored.
  model.answers(answer('Hello'), (context) => answer(context.messages.map(({ role }) => role).join(' ')));
  let sessionId: string;
  {
    await using opened = await openHarness(folder, model);
    const run = await opened.harness.start(request);
    sessionId = run.sessionId;
    const { state, outputText } = await run.done;
    assert.deepEqual({ state, outputText }, { state: 'completed', outputText: 'Hello' });
  }
  await using opened = await openHarness(folder, model);
  const run = await opened.harness.resume({ ...request, sessionId, message: ['One', 'Two'] });
  // The system prompt, then 'Hi' and 'Hello' from before the restart, then 'One' and 'Two' as
  // separate user messages.
  assert.equal((await run.done).outputText, 'system user assistant user user');
});
