/*
 * Works through the profile page with real key presses on a display of its own, and compares what
 * the page shows with what the profile app has stored. The steps build on each other: fields
 * edited first are deleted later, and the focus that one step leaves is where the next key goes.
 * Waiting for the page after each input keeps the keys from running ahead of it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { UserProfile } from '../src/shared/sdk/index.ts';
import { openTestDisplay } from '../src/shell/chromium/testing/display.ts';
import { accessibilityProblems } from './driver/accessibility.ts';
import { startApp } from './driver/index.ts';

const FIRST_NAME = '.field-row input';
/** Runs in the page and writes the profile beside the user, as a chat does. */
const WRITE_ELSEWHERE = `(async () => {
  const { call } = cap.app('profile');
  for (let saved = 0; saved < 5; ) {
    const { profile } = (await call('profile.get', {})).result;
    const texts = { Pronouns: 'set ' + saved, 'Cover Letter': 'Dear team,\\n\\nI build.' };
    const fields = profile.fields.map((it) => ({ ...it, value: texts[it.label] ?? it.value }));
    const edit = { profile: { ...profile, fields }, expectedVersion: profile.version, requestKey: crypto.randomUUID() };
    if ((await call('profile.update', edit)).ok) saved++;
  }
})()`;

test('the profile takes fast typing while others write it, and is filled in by keyboard', {
  skip: process.platform !== 'linux',
}, async () => {
  const display = await openTestDisplay();
  try {
    const env = { DISPLAY: display.name, ZIVRA_DEMO: '1' }; // with its made-up profile
    await using app = await startApp({ mode: 'demo', headless: false, env });
    const ui = await app.view('http://localhost:');
    // Asks the profile app instead of the page, so that it shows what was really saved. The fields
    // become an object by label.
    const stored = async () => {
      const read = `cap.app('profile').call('profile.get', {}).then(({ result }) => result.profile)`;
      const { fields } = await ui.evaluate<UserProfile>(read);
      return Object.fromEntries(fields.map(({ label, value }) => [label, value]));
    };
    const isSaved = () => ui.waitFor(`document.querySelector('.save-state').textContent.includes('Saved')`);
    const features = [{ name: 'prefers-reduced-motion', value: 'reduce' }];
    await ui.send('Emulation.setEmulatedMedia', { features });
    await ui.click('nav a', 'Profile');
    await ui.click(FIRST_NAME);
    // Selects the old name, so that typing replaces it.
    await display.input('key', 'ctrl+a');

    const name = 'Maximiliane Josephine Theodora';
    // Typing and writing overlap on purpose. The script ends after five writes that succeeded,
    // from `set 0` to `set 4`. When one is refused, it reads the profile again and retries with
    // the new version, so typing cannot make it lose a write.
    await Promise.all([display.input('type', '--delay', 5, name), ui.evaluate(WRITE_ELSEWHERE)]);
    await ui.waitFor(`document.querySelector('${FIRST_NAME}').value === '${name}'`);
    await isSaved();
    await display.input('type', '!'); // what others wrote last comes with the next save
    await ui.waitFor(`[...document.querySelectorAll('.field-row input')].some((it) => it.value === 'set 4')`);
    await isSaved();
    const { 'First Name': firstName, Pronouns: pronouns } = await stored();
    assert.deepEqual([firstName, pronouns], [`${name}!`, 'set 4']);

    // Paragraphs stay, also while they are joined by hand.
    const letter = `[...document.querySelectorAll('.field-row .field')].find((it) => it.value.startsWith('Dear team'))`;
    // The text has 20 characters, and the browser moves a position beyond the end, such as 99,
    // back to it.
    await ui.evaluate(`(${letter}.focus(), ${letter}.setSelectionRange(99, 99))`);
    await display.input('type', '!');
    await ui.waitFor(`document.activeElement.value.endsWith('!')`);
    await isSaved();
    assert.equal((await stored())['Cover Letter'], 'Dear team,\n\nI build.!');
    // `Dear team,` has 10 characters, so 10 to 12 selects just the two line breaks. The blank and
    // the one break typed over them join the paragraphs.
    await ui.evaluate(`document.activeElement.setSelectionRange(10, 12)`);
    await display.input('key', 'space', 'key', 'Return');
    await ui.waitFor(`document.activeElement.value === 'Dear team, \\nI build.!'`);

    // A date without a day is shown, and stays. So does a number while it is typed.
    const education = `[...document.querySelectorAll('#section-education .entry')]`;
    assert.equal(await ui.evaluate(`${education}[0].querySelectorAll('input')[4].value`), '2018-08');
    // Input 3 is the grade and input 4 the start date. On its way to `3.05` the field holds `3.`;
    // if that were written back as the number 3, the same keys would end in `305`.
    await ui.evaluate(`${education}[0].querySelectorAll('input')[3].select()`);
    await display.input('type', '3.05');
    await ui.waitFor(`document.activeElement.value === '3.05'`);

    await ui.evaluate(`document.querySelector('#section-education .card-body > div > div > .button').focus()`);
    await display.input('key', 'Return');
    // The profile starts with two schools, so the new one has index 2, and the focus must move
    // into it.
    await ui.waitFor(`${education}.length === 3 && ${education}[2].contains(document.activeElement)`);
    await display.input('key', 'shift+Tab', 'key', 'Return'); // an empty one goes at once
    // Its button has gone with the entry, so the focus returns to the one that adds, which the
    // next Return presses again.
    await ui.waitFor(`${education}.length === 2 && document.activeElement.textContent === '+ Add Education'`);
    await display.input('key', 'Return');
    await ui.waitFor(`${education}.length === 3 && ${education}[2].contains(document.activeElement)`);
    await display.input('type', 'Evening school');
    const start = `${education}[2].querySelectorAll('input')[4]`;
    await ui.evaluate(`${start}.focus()`);
    await display.input('type', '8/2018');
    // The date stays as typed while the field has the focus, and takes its stored form only when
    // the focus leaves.
    await ui.waitFor(`${start}.value === '8/2018'`);
    await ui.evaluate(`${education}[2].querySelector('input').focus()`);
    await ui.waitFor(`${start}.value === '2018-08'`);
    // Now the entry has content, so the same keys lead to a dialog first.
    await display.input('key', 'shift+Tab', 'key', 'Return');
    await ui.waitFor(`document.querySelector('.dialog')?.contains(document.activeElement)`);
    await display.input('key', 'Tab', 'key', 'Return');
    await ui.waitFor(`${education}.length === 2 && document.activeElement.textContent === '+ Add Education'`);
    // The school that was added and removed is not stored: the first one and one other remain.
    const [first, ...others] = (await stored()).Education as { gpa: number; startDate: string }[];
    assert.deepEqual([first?.gpa, first?.startDate, others.length], [3.05, '2018-08', 1]);

    await ui.click('button', 'Remove school');
    await ui.waitFor(`document.querySelector('.dialog')`);
    await ui.click('.dialog button', 'Remove');
    await ui.waitFor(`${education}.length === 1 && !document.querySelector('.dialog')`);

    await ui.click('button', 'Delete Pronouns');
    await ui.waitFor(`document.querySelector('.dialog').contains(document.activeElement)`);
    await display.input('key', 'Tab', 'key', 'Return');
    // The deleted field took its button along, so the focus goes to the section.
    await ui.waitFor(`!document.querySelector('.dialog') && document.activeElement.id === 'section-personal'`);

    for (const theme of ['light', 'dark']) {
      await ui.evaluate(`document.documentElement.className = '${theme}'`);
      assert.deepEqual(await accessibilityProblems(ui), []);
    }
  } finally {
    // `await using` ends the app when the `try` block is left, which comes before this, so the
    // browser does not outlive its display.
    display.end();
  }
});
