import assert from 'node:assert/strict';
import { test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { AGENT_SESSIONS_SCHEMA } from '../../schema.ts';
import { SqliteProductSessionRepo } from './product-sessions.ts';

function setUp() {
  let time = 0;
  const db = new Database(':memory:').exec(AGENT_SESSIONS_SCHEMA);
  const repo = new SqliteProductSessionRepo(db, () => ++time);
  const request = (agentSessionId: string, agentRunId: string) => ({
    agentRunId,
    agentSessionId,
    connection: 'ai:p:1',
    modelId: 'm',
    piiPolicy: 'redact' as const,
    profileSnapshot: { id: 'a:x' },
  });
  const start = (agentSessionId: string, agentRunId: string, profileId = 'a:x') =>
    repo.createSessionWithQueuedRun({
      ...request(agentSessionId, agentRunId),
      piSessionId: `pi-${agentSessionId}`,
      profileId,
    });
  return {
    db,
    repo,
    start,
    resume: (agentSessionId: string, agentRunId: string) => repo.createQueuedRun(request(agentSessionId, agentRunId)),
  };
}

test('a session follows its newest run', () => {
  const { repo, start, resume } = setUp();
  assert.deepEqual(start('s', 'r1'), {
    session: { id: 's', piSessionId: 'pi-s', profileId: 'a:x', state: 'queued', createdAt: 1, updatedAt: 1 },
    run: {
      id: 'r1',
      agentSessionId: 's',
      attempt: 1,
      state: 'queued',
      connection: 'ai:p:1',
      modelId: 'm',
      piiPolicy: 'redact',
      profileSnapshot: { id: 'a:x' },
      createdAt: 1,
    },
  });
  repo.markRunning('r1');
  assert.equal(repo.getSession('s')?.state, 'running');
  repo.finish('r1', 'failed', 'no');
  const { startedAt, finishedAt, error } = repo.getRun('r1')!;
  assert.deepEqual([startedAt, finishedAt, error], [2, 3, 'no']);
  assert.equal(resume('s', 'r2').attempt, 2);
  const { state, updatedAt } = repo.getSession('s')!;
  assert.deepEqual([state, updatedAt], ['queued', 4]);
  assert.deepEqual(
    repo.listRuns('s').map(({ id }) => id),
    ['r1', 'r2'],
  );
});

test('what does not fit the state is refused and changes nothing', () => {
  const { db, repo, start, resume } = setUp();
  start('s', 'open');
  start('t', 'ended');
  repo.finish('ended', 'completed');
  const rows = () => db.prepare('SELECT * FROM agent_session_runs JOIN agent_sessions ON true').all();
  const before = rows();
  const refusals: [() => unknown, string][] = [
    [() => resume('none', 'r'), "Unknown agent session 'none'"],
    [() => resume('s', 'r'), "Session 's' already has open work"],
    [() => repo.markRunning('none'), "Unknown agent session run 'none'"],
    [() => repo.markRunning('ended'), "Run 'ended' is not queued"],
    [() => repo.finish('none', 'failed'), "Unknown agent session run 'none'"],
    [() => repo.finish('ended', 'failed'), "Run 'ended' is already terminal"],
  ];
  for (const [call, message] of refusals) assert.throws(call, { message });
  assert.deepEqual(rows(), before);

  db.exec(`UPDATE agent_session_runs SET profile_snapshot = '[]' WHERE id = 'open'`);
  assert.throws(() => repo.getRun('open'), { message: "Run 'open' has an invalid profile snapshot" });
});

test('what the previous process left open is marked once', () => {
  const { repo, start } = setUp();
  for (const id of ['queued', 'running', 'ended']) start(id, `run-${id}`);
  repo.markRunning('run-running');
  repo.finish('run-ended', 'completed');
  assert.equal(repo.markRunningInterrupted(), 2);
  assert.equal(repo.markRunningInterrupted(), 0);
  assert.equal(repo.getRun('run-queued')?.error, 'process interrupted');
  const states = ['queued', 'running', 'ended'].map((id) => [
    repo.getSession(id)?.state,
    repo.getRun(`run-${id}`)?.state,
  ]);
  assert.deepEqual(states, [
    ['interrupted', 'interrupted'],
    ['interrupted', 'interrupted'],
    ['completed', 'completed'],
  ]);
});

test('sessions are found by app and deleted with their runs', async () => {
  const { repo, start } = setUp();
  start('s', 'r1', 'a:x');
  start('t', 'r2', 'ab:x');
  assert.deepEqual(repo.agentSessionIds('a'), ['s']);
  repo.deleteSession('s');
  assert.deepEqual([repo.getRun('r1'), repo.getRun('r2')?.id], [undefined, 'r2']);
  await repo.deleteAllSessions();
  assert.deepEqual([repo.getSession('t'), repo.getRun('r2')], [undefined, undefined]);
});
