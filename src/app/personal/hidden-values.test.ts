/*
 * Fills a real page in a test browser through the form tools and compares two sides: the page must
 * hold the true answers, while the texts the tools return must not. The page echoes its inputs in
 * changed spellings, so hiding the exact text alone wouldn't pass. Each tool call shares one fill
 * run and its privacy. A second check makes sure that hiding values leaves the member names of the
 * answers intact.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { openTestBridge } from '../../capabilities/browser/testing.ts';
import { createTabFillRun, FILL_TOOLS } from '../../capabilities/forms/index.ts';
import { startTestPages, type TestPages } from '../../shell/chromium/testing/pages.ts';
import { recordOf } from './testing-record.ts';

/** By the attribute that answers it, what the form asks. */
const QUESTIONS = {
  'First Name': 'Given name',
  'Full Name': 'Your name',
  Email: 'Mail',
  Phone: 'Mobile',
  'Phone Number': 'Mobile without the code of the country',
  Address: 'Where do you live?',
  City: 'Town',
  State: 'Region',
  Country: 'Land',
  'Postal Code': 'Zip',
  'LinkedIn URL': 'Profile',
  Pronouns: 'How do we speak of you?',
};

/** It repeats what it is told in spellings of its own. */
const FORM = `<!doctype html><title>Apply</title>
  <form onsubmit="return false">
    ${Object.values(QUESTIONS).map((question) => `<p><label>${question} <input></label></p>`)}
    <p><label>Gender <select><option value="">Select...<option>Male<option>Female<option>Non-binary</select></label></p>
    <fieldset><legend>Do you need a visa?</legend>
      <label><input type="radio" name="visa">Yes</label> <label><input type="radio" name="visa">No</label>
    </fieldset>
    <p><label><input type="checkbox"> Write to me in the morning</label></p>
    <button>Send</button>
  </form>
  <h2></h2> <p id="told"></p> <button id="account"></button>
  <script>
    const form = document.querySelector('form');
    form.oninput = () => {
      const told = [...form.querySelectorAll('input:not([type]), select')].map((it) => it.value);
      document.querySelector('h2').textContent = told.join(' / ').toUpperCase();
      document.getElementById('account').textContent = 'Account of ' + told[1];
      document.getElementById('told').innerHTML = [
        told[3].replace(/\\D/g, ''), told[4].replace(/\\D+/g, '.'), told[2].replace('@', '@<wbr>'), told[5].replace(', ', '<br>'),
        told[1].split(' ').map((word) => '<b>' + word[0] + '</b>' + word.slice(1)).join('&nbsp;'), '/?mail=' + encodeURIComponent(told[2]),
      ].join('<br>');
    };
  </script>`;

/**
 * "Last Name" has no question of its own and reaches the form as part of the full name. The
 * address becomes one line, "Gary, IN, 46402, US", besides its four parts, and the phone is asked
 * for with and without "+1".
 */
const ANSWERS = {
  'First Name': 'Al',
  'Last Name': 'Link', // like a word of the program's own
  Email: 'al.link+jobs@example.com',
  Phone: { countryCode: '+1', number: '(415) 555-0132' },
  Address: { city: 'Gary', state: 'IN', country: 'US', postalCode: '46402' },
  'LinkedIn URL': 'https://example.com/in/al-link',
  Gender: 'Female',
  Pronouns: 'she/her',
};
/**
 * Covers the upper-case heading as well as the plain values. The word boundaries let harmless text
 * pass: "all" isn't "Al", and "LinkedIn URL", the name of an attribute, isn't "Link". "IN" and
 * "US" count in capitals alone, since "in" and "us" are common words. "0132" finds the phone
 * however its digits are grouped, as in "4155550132" or "415.555.0132".
 */
const HIDDEN = /\b(?:Al|AL)\b|Link\b|LINK\b|example\.com|0132|[Gg]ary|GARY|\bIN\b|\bUS\b|46402|[Ff]emale|FEMALE/;

let engine: TestPages;
let bridge: Awaited<ReturnType<typeof openTestBridge>>;
before(async () => {
  process.env.ZIVRA_FILL_DWELL_MS = '0'; // nobody watches
  // The same form answers each request, whatever its path.
  engine = await startTestPages((_, response) => response.setHeader('content-type', 'text/html').end(FORM));
  bridge = await openTestBridge(engine.openPage());
});
after(async () => {
  await bridge.close();
  await engine.close();
});

/** Fills the form as a model would, with every tool. Gives what that model reads. */
async function fillForm(profile: Record<string, string>): Promise<string[]> {
  await bridge.navigate(engine.site);
  const source = { current: async () => ({ tabId: 'form', bridge }) };
  // `fill` and `privacy` come from one run and go into the context of each call below, so ids
  // found by the scan are still known when a field is filled.
  const { fill, privacy } = createTabFillRun({ source, profile, signal: new AbortController().signal });
  const answers: string[] = [];
  const call = async (name: string, params: object = {}) => {
    const tool = FILL_TOOLS.find((it) => it.name === name)!;
    const context = { fill, fillPrivacy: privacy };
    const { content } = await tool.execute('1', params, () => {}, context, null, { abortSignal: undefined });
    const text = content.map((part) => (part.type === 'text' ? part.text : '')).join('');
    // A tool may answer without text, for instance with an image alone; such an answer is neither
    // kept nor parsed.
    if (text) answers.push(text);
    return text && JSON.parse(text);
  };
  const { fields } = await call('scan_form');
  // Undefined if the scan gave no field with exactly this label.
  const idOf = (label: string) => fields.find((it: { label: string }) => it.label === label)?.id;
  for (const [attribute, question] of Object.entries(QUESTIONS)) {
    await call('fill_field', { id: idOf(question), attribute });
  }
  // The select goes through the tool for several fields and the radio buttons through `choose`, so
  // each way of filling adds its answer to those checked.
  await call('fill_fields', { fields: [{ id: idOf('Gender'), attribute: 'Gender' }] });
  await call('choose', { field_id: idOf('Do you need a visa?'), option: 'No' });
  await call('get_options', { id: idOf('Gender') });
  await call('snapshot', { interactive_only: false });
  // The beginning of the button's text is enough as a target. The rest is the user's full name,
  // which a model couldn't give.
  await call('click', { target: 'Account of' });
  // These are called for what they say, not for what they do. They all get the same parameters,
  // and the form cancels its own submission, so the page stays as filled.
  for (const tool of ['scan_form', 'detect_form_frame', 'upload_files', 'done', 'submit', 'screenshot']) {
    await call(tool, { status: 'stuck' });
  }
  return answers;
}

test('a form gets the whole profile, and no answer of a tool holds a hidden value of it', async () => {
  const record = recordOf(ANSWERS);
  const answers = await fillForm(record);
  // Read straight from the page and not through a tool, so these are the real values. They come in
  // document order: the inputs as `QUESTIONS` lists them, then the select.
  const given = await bridge.evaluate(
    `[...document.querySelectorAll('input:not([type]), select')].map((it) => it.value)`,
  );
  const wanted = Object.keys(QUESTIONS).map((name) => (name === 'Full Name' ? 'Al Link' : record[name]));
  assert.deepEqual(given, [...wanted, 'Female']);
  for (const answer of answers) assert.doesNotMatch(answer, HIDDEN);
  // An answer that gives nobody away must stay readable. The quotes are escaped because the
  // snapshot is a string within JSON.
  assert.match(answers.join(), /- radio \\"No\\" \[checked=true, ref=/);

  // The same for a user whose profile holds all the names that the program gives to members.
  const names = namesIn(answers.map((it) => JSON.parse(it)));
  const profile = Object.fromEntries(names.map((name, index) => [`Answer ${index}`, name]));
  // Redacting a text needs no page, so a source that always fails is enough here.
  const source = { current: () => Promise.reject(new Error('no page')) };
  const { privacy } = createTabFillRun({ source, profile, signal: new AbortController().signal });
  // Each name is now also a value of the profile. Parsing fails if the redaction breaks the JSON,
  // and the comparison fails if it replaces a member name.
  assert.deepEqual(namesIn(answers.map((it) => JSON.parse(privacy.redactText(it)))), names);
});

/** But for those of the user's attributes. */
function namesIn(value: unknown): string[] {
  if (typeof value !== 'object' || value === null) return [];
  // What lies under `values` is skipped, but the name `values` itself counts. Of `{ fields: [{ id:
  // 1 }] }` this gives `fields` and `id`: array indexes are left out, and duplicates are dropped.
  const inner = Object.entries(value).flatMap(([name, it]) => (name === 'values' ? [] : namesIn(it)));
  return [...new Set([...(Array.isArray(value) ? [] : Object.keys(value)), ...inner])];
}
