/*
 * Drives the demo app through the channels that its window offers to tests: a fixture form goes
 * into a browser tab, a script fills it in, a snapshot reads it back and a click submits it. The
 * steps share one tab id, and the reset comes last since it takes the tab away.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startApp } from './driver/index.ts';

test('the window opens a form, reads what was filled in, and closes it with a reset', async () => {
  await using app = await startApp({ mode: 'demo' });
  const ui = await app.view('http://localhost:');
  const invoke = <Answer>(...values: string[]) => ui.evaluate<Answer>(`api.invoke(...${JSON.stringify(values)})`);

  const form = new URL('../ui/build/fixtures/greenhouse-datastack.html', import.meta.url);
  const { tabId } = await invoke<{ tabId: string }>('test:create_browser_tab', form.href);
  // Last name and essay stay untouched, so the snapshot must give null for them and not an empty
  // text.
  await invoke('eval_in_tab', tabId, `first_name.value = 'Avery', auth.value = auth.options[1].value`);
  const fields = await invoke<{ name: string; value: string | null }[]>('get_post_fill_snapshot', tabId);
  const named = Object.fromEntries(fields.map(({ name, value }) => [name, value]));
  assert.deepEqual(
    [
      named['First Name'],
      named['Last Name'],
      named['Are you legally authorized to work in the United States?'],
      named['Why do you want to work at DataStack?'],
    ],
    ['Avery', null, 'Yes', null],
  );
  await invoke('click_in_tab', tabId, 'text:submit');
  assert.equal(await invoke('eval_in_tab', tabId, 'document.body.dataset.submitted'), 'true');
  await invoke('reset_test_data');
  assert.deepEqual(await invoke('test_list_tabs'), []);
});
