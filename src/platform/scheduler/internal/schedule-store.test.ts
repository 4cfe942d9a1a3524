import assert from 'node:assert/strict';
import { test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { SCHEDULES_SCHEMA } from '../schema.ts';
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
    const db = new Database(':memory:', { verbose: (sql) => (asked = String(sql)) }).exec(SCHEDULES_SCHEMA);
    ask(new ScheduleStore(db));
    const plan = db.prepare<[], { detail: string }>(`EXPLAIN QUERY PLAN ${asked}`).all();
    assert.match(plan.map(({ detail }) => detail).join(), new RegExp(`^SEARCH .* ${index} |^SCAN .* ${index}$`));
  });
}
