/*
 * Asks the store's queries on an in-memory database and reads SQLite's own plan for them, so that
 * a query that loses its index fails here without a long history being built. A last test lets a
 * commit fail and expects `claim` to throw.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { SCHEDULES_SCHEMA } from '../schema.ts';
import type { ScheduleRow } from './schedule-rows.ts';
import { ScheduleStore } from './schedule-store.ts';

const questions: { name: string; ask(store: ScheduleStore): unknown; index: string }[] = [
  { name: 'the firings left open', ask: (store) => store.pending(), index: 'schedule_pending' },
  { name: 'the latest firing', ask: (store) => store.last('1'), index: 'schedule_history' },
  { name: 'the latest run', ask: (store) => store.last('1', true), index: 'schedule_started' },
  { name: 'the firing of a run', ask: (store) => store.ofRun('1', '1'), index: 'schedule_runs' },
];

for (const { name, ask, index } of questions) {
  test(`a long history does not slow down the question for ${name}`, () => {
    let asked = '';
    // The connection reports the SQL that it runs, so after `ask` the variable holds the question
    // itself.
    const db = new Database(':memory:', { verbose: (sql) => (asked = String(sql)) }).exec(SCHEDULES_SCHEMA);
    ask(new ScheduleStore(db));
    const plan = db.prepare<[], { detail: string }>(`EXPLAIN QUERY PLAN ${asked}`).all();
    // A search may be followed by further steps, but a scan must walk this index and end the plan:
    // a sort after it fails.
    assert.match(plan.map(({ detail }) => detail).join(), new RegExp(`^SEARCH .* ${index} |^SCAN .* ${index}$`));
  });
}

test('a firing whose commit fails is not taken for stored', () => {
  const db = new Database(':memory:').exec(SCHEDULES_SCHEMA);
  // No schedule with this id is stored, so the firing refers to nothing.
  const schedule = { id: 'gone', version: 1, definition_revision: 'r1', target_kind: 'script', script: 'main' };
  const row = { ...schedule, profile: null, model: null, cron: '* * * * *', time_zone: 'UTC' } as ScheduleRow;
  db.pragma('defer_foreign_keys = ON'); // so that only the commit finds what is wrong
  assert.throws(() => new ScheduleStore(db).claim(row, 0, 'now'), { code: 'SQLITE_CONSTRAINT_FOREIGNKEY' });
});
