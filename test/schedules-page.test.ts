/*
 * Drives the schedules page of the program in demo mode, by keyboard and mouse, and checks it
 * against schedules made on the page, by the chat app and through the admin entries. Setup writes
 * a small script app, `greeter`, through the chat's file entries and keeps the revision it was
 * loaded with, which later schedules must name. The tests share one page and build on each other:
 * the first needs an empty list, the second starts from the tab where the first ended, and the
 * last needs a detail that is still open and removes the app.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { after, before, test } from 'node:test';
import { accessibilityProblems } from './driver/accessibility.ts';
import { type App, startApp } from './driver/index.ts';
import type { DrivenPage } from './driver/page.ts';

/**
 * Only `name` is required. That is why the form shows “name (required)” but has “Include degrees”
 * to tick before `degrees` can be filled in. The `host` profile serves the test of the AI
 * accounts, whose schedule runs a harness instead of the script.
 */
const manifest = {
  formatVersion: 2,
  id: 'greeter',
  name: 'Greeter',
  actions: ['ai.use'],
  profiles: [{ name: 'host', instructions: '', tools: [], thinkingLevel: 'off', piiPolicy: 'redact' }],
  collections: [],
  views: [],
  scripts: [
    {
      name: 'greet',
      entry: 'greet.js',
      inputSchema: {
        type: 'object',
        properties: {
          degrees: { type: 'number', minimum: -50, maximum: 50 },
          name: { type: 'string', maxLength: 100 },
        },
        required: ['name'],
        additionalProperties: false,
      },
      resultSchema: {
        type: 'object',
        properties: { text: { type: 'string', maxLength: 200 } },
        required: ['text'],
        additionalProperties: false,
      },
    },
  ],
};
const files = {
  'manifest.json': JSON.stringify(manifest),
  'greet.js': 'export default ({ name, degrees }) => ({ text: "Hello " + name + " at " + degrees + " degrees" });',
};

let app: App;
let ui: DrivenPage;
let revision: string;

before(async () => {
  app = await startApp({ mode: 'demo' });
  ui = await app.view('http://localhost:');
  const features = [{ name: 'prefers-reduced-motion', value: 'reduce' }];
  // Styles that respect this preference drop their motion, so positions and focus settle sooner.
  await ui.send('Emulation.setEmulatedMedia', { features });
  // Sets the answer to the native access question in advance. It comes before the first call of
  // the chat, which could otherwise wait for a person.
  await ui.evaluate(`api.invoke('set_native_ui_response', 'accessAction', 'allow')`);
  await callChat('fs.mkdir', { path: '/apps/greeter', requestKey: 'folder' });
  for (const [name, content] of Object.entries(files)) {
    // Both files are new, hence no expected revision. The file name serves as a request key that
    // differs for each.
    await callChat('fs.write', { path: `/apps/greeter/${name}`, content, expectedRevision: null, requestKey: name });
  }
  // Looked up after both writes, so that `apps.load` is given the folder's revision with the files
  // in it.
  const { entry } = await callChat('fs.stat', { path: '/apps/greeter' });
  ({ revision } = await callChat('apps.load', { path: entry.path, expectedRevision: entry.revision }));
  await ui.click('nav a', 'Schedules');
});
after(() => app.stop());

test('a schedule is made, run and found in the history, by keyboard', async () => {
  await ui.waitFor(`document.querySelector('.none-yet')`);
  await goTo('New schedule');
  await ui.press('Enter');
  await goTo('App');
  // Typing a letter in a select picks the option that begins with it, here Greeter, without
  // opening the list.
  await ui.press('G');
  await goTo('Name');
  await ui.type('Morning');
  await goTo('Include degrees');
  await ui.press(' ');
  await goTo('degrees');
  // Selects what the field already holds, so that the typing replaces it instead of adding to it.
  await ui.press('Control+a');
  await ui.type('-3'); // a lone “-” is no number yet
  await goTo('name (required)');
  await ui.type('Ann __PII_LAST_NAME__');
  assert.deepEqual(await accessibilityProblems(ui), []);
  await ui.press('Enter');

  // Saving must give the focus back to the button that opened the form, or a keyboard user would
  // lose their place.
  await ui.waitFor(`document.activeElement.textContent === 'New schedule'`);
  await goTo('Run now');
  await ui.press('Enter');
  await ui.waitFor(`document.querySelector('.last-run').textContent === 'Done'`);
  assert.equal(await focused(), 'Run now');
  await ui.click('label', 'Run history');
  await ui.click('.history-table button', 'View log');
  // What was typed after “Ann ” is not part of the text but is shown as a `.hidden-detail`
  // element, so the spaces on both sides of it meet: “Ann”, two spaces, “at”.
  await ui.waitFor(`document.querySelector('.run-result')?.textContent.includes('Hello Ann  at -3 degrees')`);
  assert.ok(await ui.evaluate(`document.querySelector('.run-result .hidden-detail') !== null`));
  // Makes the view too low to show the history and the detail together, so that the detail has to
  // be scrolled to.
  await ui.evaluate(`void (document.querySelector('.view').style.maxHeight = '300px')`);
  // The second click picks a run that is already selected and must scroll all the same. The view
  // is put back to the top after each round, or the second would pass without scrolling.
  for (const _ of ['first', 'again']) {
    await ui.click('.history-table button', 'View log');
    await ui.waitFor(`document.querySelector('.schedule-detail').getBoundingClientRect().top < 200`);
    await ui.evaluate(`document.querySelector('.view').scrollTo(0, 0)`);
  }
  assert.deepEqual(await accessibilityProblems(ui), []);
});

test('a schedule says why the app that made it may not start it', async () => {
  // The chat needs this level only to create the schedule. It is withdrawn afterwards, which
  // leaves a schedule whose maker may no longer start it.
  await setLevel('schedules:greeter', 'schedules.manage', 'allow');
  const target = { kind: 'script', script: 'greet', input: { name: 'Ann' } };
  const schedule = { appId: 'greeter', name: 'Of the chat', cron: '0 9 * * *', timeZone: 'UTC', target };
  await callChat('schedules.create', { ...schedule, definitionRevision: revision, requestKey: randomUUID() });
  await setLevel('schedules:greeter', 'schedules.manage', 'off');

  // Leaves the run history, where the first test ended.
  await ui.click('label', 'Schedules');
  await ui.click('button[aria-label="Greeter · Of the chat"]');
  await ui.waitFor(`document.querySelector('.schedule-detail')?.textContent.includes('No runs yet')`); // it scrolls there
  await ui.click('tr[aria-selected="true"] button', 'Run now');
  // The reason has to appear both as an alert and in the schedule's list of runs, so that it can
  // still be read later.
  for (const place of ['[role="alert"]', '.schedule-runs li']) {
    await ui.waitFor(`document.querySelector('.schedules ${place}')?.textContent.includes('It needs Allow for')`);
  }
  assert.deepEqual(await accessibilityProblems(ui), []);
});

test('a schedule goes on with the AI account that takes the place of its own', async () => {
  const platform = (name: string, args: object) => call('platform', name, args);
  // Saved one after the other, so that the old key becomes connection 1 and the new key connection
  // 2.
  for (const key of ['old', 'new']) await platform('models.saveApiKey', { provider: 'openai', key });
  const { connections } = await platform('scheduleAdmin.models', { appId: 'greeter' });
  // Takes the same place in both model lists, so `now` is the counterpart of `before` under the
  // other connection.
  const [before, now] = ['ai:openai:1', 'ai:openai:2'].map(
    (id) => connections.find((it: { connection: string }) => it.connection === id).models[1].ref,
  );
  const target = { kind: 'harness', profile: 'host', model: before, message: 'Greet Ann.' };
  const schedule = { appId: 'greeter', name: 'Of the host', cron: '0 9 * * *', timeZone: 'UTC', target };
  const created = { ...schedule, definitionRevision: revision, requestKey: randomUUID() };
  const { id, version } = await platform('scheduleAdmin.create', created);
  // Turned on before the account goes, so that the last check can show that the change did not
  // pause it.
  await platform('scheduleAdmin.setEnabled', { id, enabled: true, expectedVersion: version });
  await platform('models.disconnect', { connectionId: 'ai:openai:1', replacedBy: 'ai:openai:2' });
  const { schedule: kept } = await platform('scheduleAdmin.get', { id });
  // The reference must have moved from connection 1 to connection 2 by itself; nothing here edits
  // the schedule.
  assert.deepEqual([kept.target.model, kept.enabled], [now, true]);
});

test('the detail of a schedule goes with its app', async () => {
  // Still open from the test of the chat's schedule.
  await ui.waitFor(`document.querySelector('.schedule-detail')`);
  await call('platform', 'app.remove', { appId: 'greeter' });
  await ui.waitFor(`!document.querySelector('.schedule-detail')`);
});

/** Moves the focus with Tab until it is on the control of this name. */
async function goTo(name: string): Promise<void> {
  await ui.waitFor(`document.querySelector('.loading') === null`);
  // Starts with the control in focus, so no key is pressed if that is already the one.
  const passed = [await focused()];
  while (passed.at(-1) !== name) {
    // Ends a search that goes round in circles, and lists the names it passed.
    assert(passed.length < 60, `Tab does not reach “${name}” but ${passed.join()}`);
    // Keeps the element itself, not its name, so that a move between two controls of the same name
    // still counts.
    await ui.evaluate('void (globalThis.left = document.activeElement)');
    await ui.press('Tab');
    await ui.waitFor('document.activeElement !== left');
    passed.push(await focused());
  }
}

function focused(): Promise<string> {
  // The name is the aria-label, else the text of the first label, else the control's own text. A
  // button such as “New schedule” without the first two falls through to the last.
  return ui.evaluate(
    `(({ activeElement: it }) => it.ariaLabel ?? it.labels?.[0]?.textContent ?? it.textContent)(document)`,
  );
}

async function setLevel(connectionId: string, actionId: string, level: string): Promise<void> {
  // Read afresh for each edit, since an edit must name the current policy version. The first state
  // settles the promise and later ones change nothing.
  const expectedVersion = await ui.evaluate(`new Promise((resolve) => {
    platform.watch('access.state', {}, (state) => resolve(state.policyVersion), () => {});
  })`);
  const edit = { appId: 'chat', connectionId, actionId, level, expectedVersion, requestKey: randomUUID() };
  await call('platform', 'access.setLevel', edit);
}

/**
 * `client` is source text that is evaluated in the page: this one speaks as the chat app, while
 * `platform` speaks for the program's own interface.
 */
const callChat = (name: string, args: object) => call(`cap.app('chat')`, name, args);

// biome-ignore lint/suspicious/noExplicitAny: what each entry answers is checked where it is used
async function call(client: string, name: string, args: object): Promise<any> {
  const reply = await ui.evaluate<{ ok: boolean; result: unknown }>(
    `${client}.call('${name}', ${JSON.stringify(args)})`,
  );
  // A refusal fails the test with the whole reply, so callers deal with results only.
  assert(reply.ok, `${name}: ${JSON.stringify(reply)}`);
  return reply.result;
}
