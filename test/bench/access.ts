/** What the Access screen costs main at every change while it is open, with many apps that all use everything. */
import { ACCESS_REGISTRATION } from '../../src/app/access-registration.ts';
import { createTestAccess } from '../../src/platform/access/testing.ts';

const APPS = 100;

const { access } = createTestAccess(ACCESS_REGISTRATION);
const connectors = ACCESS_REGISTRATION.connectors.map((it) => it.id);
for (let count = 0; count < APPS; count++) {
  const id = `app-${count}`;
  // Four connections for each app, one for its whole database and three for parts of it:
  // `database:app-0`, `database:app-0:notes` and so on, 400 in all.
  const data = ['*', 'notes', 'people', 'places'].map((ref) => ({
    id: ref === '*' ? `database:${id}` : `database:${id}:${ref}`,
    connectorId: 'database',
    name: ref,
    owner: id,
    ref,
    isDefault: false,
  }));
  access.registerOwnedConnections(id, data);
  access.register({ apps: [{ id, name: id, description: '', connectors, uses: [] }] });
}

/**
 * The first call is timed apart, before the rounds, so that its extra cost doesn't mix with
 * theirs.
 */
const times = { first: time(() => access.state()), state: [] as number[], json: [] as number[] };
for (let round = 0; round < 100; round++) {
  times.state.push(time(() => access.state()));
  // Built outside the timer, so that the second time covers just the writing of the JSON.
  const state = access.state();
  times.json.push(time(() => JSON.stringify(state)));
}
/**
 * The middle of 100 sorted times, which a few slow rounds can't move much.
 */
const [state, json] = [times.state, times.json].map((it) => it.sort((a, b) => a - b)[50]!) as [number, number];
console.log(
  `access state of ${APPS} apps: ${state.toFixed(1)} ms, ${(state / json).toFixed(1)} times its JSON's ${json.toFixed(1)} ms (limit 1); the first one ${times.first.toFixed(1)} ms`,
);

function time(run: () => unknown): number {
  const start = performance.now();
  run();
  return performance.now() - start;
}
