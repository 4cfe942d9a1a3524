/*
 * Plays a whole job application in the demo app: a local web site serves a form, and a model that
 * follows a script makes the tool calls that the user's messages spell out. The chat collects the
 * files, fills the fields from the profile and presses the submit button only once the user
 * agrees. What the site receives gathers in `sent`, what the model was told in a log, and both are
 * held against ANSWERS: the site must have it all, the model none of the private values. The steps
 * share one conversation, so their order matters.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { until } from '../src/shell/chromium/testing/engine.ts';
import { startApp } from './driver/index.ts';
import type { DrivenPage } from './driver/page.ts';

/** For a whole form, which the agent fills field by field. */
const LIMIT_MS = 100_000;

/**
 * The calls below find the fields by these labels. The Apply button stands outside the form, so a
 * press on it changes the title and sends nothing. The resume input takes any file, the letter
 * input only .doc and PDF.
 */
const FORM = `<!doctype html><title>Backend engineer</title>
  <h1>Backend engineer</h1> <button onclick="document.title = 'pressed the wrong one'">Apply</button>
  <form method="post" enctype="multipart/form-data">
    <p><label>Resume <input type="file" name="resume"></label></p>
    <p><label>Cover letter <input type="file" name="letter" accept=".doc, application/pdf"></label></p>
    <p><label>First name <input name="first" required></label></p>
    <p><label>Last name <input name="last" required></label></p>
    <p><label>Email <input type="email" name="email" required></label></p>
    <p><label>Phone <input type="tel" name="phone"></label></p>
    <p><label>City <input name="city"></label></p>
    <p><label>Website <input type="url" name="site"></label></p>
    <p><label>Gender <select name="gender">
      <option value="">Select...</option> <option>Male</option> <option>Female</option> <option>Prefer not to say</option>
    </select></label></p>
    <fieldset><legend>Do you need a visa?</legend>
      <label><input type="radio" name="visa" value="yes"> Yes</label>
      <label><input type="radio" name="visa" value="no"> No</label>
    </fieldset>
    <p><label>Why do you want to work here? <textarea name="why"></textarea></label></p>
    <p><label><input type="checkbox" name="terms" required> I have read the terms</label></p>
    <button>Submit application</button>
  </form>`;

/** By an applicant who does not exist, as everywhere in test mode. */
const ANSWERS = {
  resume: 'Avery_Lindgrove_Resume.pdf',
  letter: 'Letter.pdf',
  first: 'Avery',
  last: 'Lindgrove',
  email: 'avery.lindgrove@example.com',
  phone: '+1 (415) 555-0132',
  city: 'Sacramento',
  site: 'https://avery-lindgrove.example.com',
  gender: 'Prefer not to say',
  visa: 'no',
  why: 'I like small teams.',
  terms: 'on',
};

test('the chat fills a form from the profile and sends it once the user agrees, and learns nothing private', async (t) => {
  // The path itself must stay private too: it is among the values that the log is searched for at
  // the end.
  const folder = mkdtempSync(join(tmpdir(), 'zivra-forms-'));
  t.after(() => rmSync(folder, { recursive: true }));
  mkdirSync(join(folder, 'job'));
  // Nobody attaches the resume in the chat, yet the site must receive a file of this name.
  writeFileSync(join(folder, 'job', ANSWERS.resume), 'a resume');

  // One record for each POST, so that a form sent too early or twice shows in the comparisons.
  const sent: Record<string, string>[] = [];
  const site = createServer(async (request, response) => {
    response.setHeader('content-type', 'text/html');
    if (request.method === 'POST') {
      // Stored before the thanks go out: whoever sees that page can rely on the record.
      sent.push(await fieldsOf(request));
      response.end('<title>Thank you</title>We have your application.');
    } else response.end(FORM);
  });
  // Port 0 lets the system pick a free one, so the address can be read only after this event.
  await once(site.listen(0, '127.0.0.1'), 'listening');
  t.after(() => site.close());
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;

  const log = join(folder, 'model.log');
  const env = {
    ZIVRA_DEMO: '1', // with its made-up profile
    ZIVRA_GENERATED_ROOT: folder,
    SCRIPTED_MODEL_LOG: log,
    NODE_OPTIONS: `--import=${join(import.meta.dirname, 'scripted-model.ts')}`,
  };
  // Disposed when the test function ends, before the `after` hooks take away the site and the
  // folder that the app works with.
  await using app = await startApp({ mode: 'demo', env });
  const ui = await app.view('http://localhost:');
  const answered = (count: number) =>
    // Until the run has ended, the composer takes no other message.
    ui.waitFor<string>(`document.querySelectorAll('.answer:not(.answer-growing)')[${count - 1}]?.innerText`, LIMIT_MS);
  // An upload asks all the same: the file goes to a website.
  await ui.evaluate(`(async () => {
    const { policyVersion } = await new Promise((resolve) => platform.watch('access.state', {}, resolve, resolve));
    const resource = { appId: 'chat', connectionId: 'fs:mount:references', level: 'allow' };
    const request = { ...resource, expectedVersion: policyVersion, requestKey: crypto.randomUUID() };
    return platform.call('access.setLevel', request);
  })()`);
  // One tool call on each line. The letter is still missing, so this upload has to end in a
  // request to the user.
  await say(ui, `open_page ${JSON.stringify({ url })}\nupload_files`);
  assert.match(await answered(1), /Ask the user to attach the missing file/);
  await attach(ui, ANSWERS.letter);
  await attach(ui, 'Letter.txt'); // newer, but the page does not take it
  await say(ui, 'say Thanks.');
  await answered(2);
  // No file is named here. The letter input refuses .txt, so the question must be about Letter.pdf
  // although Letter.txt was attached later.
  await say(ui, 'upload_files');
  assert.match(await ui.waitFor('document.querySelector(".request")?.innerText', LIMIT_MS), /Letter\.pdf/);
  // This consent is for the upload alone; sending the form has to ask again.
  await ui.click('.request button', 'Allow once');
  await answered(3);

  // The page needs the files until its form is sent, in a later run.
  const calls = [
    ['scan_form'],
    ['snapshot', { interactive_only: false }],
    ['fill_field', { id: '{First name}', attribute: 'First Name' }],
    ['fill_field', { id: '{Last name}', attribute: 'Last Name' }],
    ['fill_field', { id: '{Email}', attribute: 'Email' }],
    ['fill_field', { id: '{Phone}', attribute: 'Phone' }],
    ['fill_field', { id: '{City}', attribute: 'City' }],
    ['fill_field', { id: '{Website}', attribute: 'Portfolio URL' }],
    ['fill_field', { id: '{Gender}', attribute: 'Gender' }],
    ['choose', { field_id: '{Do you need a visa?}', option: 'No' }],
    ['fill_field', { id: '{Why do you want to work here?}', value: ANSWERS.why }],
    ['choose', { field_id: '{I have read the terms}', option: 'Yes' }],
    ['scan_form'],
    ['snapshot'],
    ['click', { target: 'Submit application' }],
    ['submit'],
  ];
  // A call without arguments gets an empty object: `['submit']` becomes the line `submit {}`, and
  // the click becomes `click {"target":"Submit application"}`.
  await say(ui, calls.map(([name, args]) => `${name} ${JSON.stringify(args ?? {})}`).join('\n'));

  const question = await ui.waitFor<string>('document.querySelector(".request")?.innerText', LIMIT_MS);
  assert.match(question, /Submit form|submit control only after you approve/);
  assert.match(question, /Button\s+Submit application/); // and no other is pressed
  // The plain click on the submit button came before `submit` in the list, and it must not have
  // sent the form either.
  assert.deepEqual(sent, []);
  // The calls stay open until the answer, and the question is in view below them.
  assert.match(
    await ui.evaluate('document.querySelector(".message:last-child .tool-list").innerText'),
    /Could not click\s*$/,
  );
  await ui.waitFor(`document.querySelector('.request').getBoundingClientRect().bottom
    <= document.querySelector('.thread').getBoundingClientRect().bottom`);
  await ui.click('.request button', 'Allow once');
  await ui.waitFor('document.querySelector(".message:last-child .answer")', LIMIT_MS);
  await until(() => sent.length > 0); // the press is answered before the site has it
  // The fields arrive as a browser posts them: the choice "No" as its value `no`, the ticked box
  // without a value as `on`, a file as its name. A second record would fail here as well.
  assert.deepEqual(sent, [ANSWERS]);

  const seen = readFileSync(log, 'utf8');
  // The model sees that the field is filled, but with a placeholder where the name stands.
  assert.match(seen, /textbox .{0,40}First name.{0,40}: __PII_FIRST_NAME__/);
  // The phone number is searched for with and without its dash, and case does not count. The email
  // address and the web site need no entry of their own, since both contain the first and last
  // name.
  for (const value of [ANSWERS.first, ANSWERS.last, '555-0132', '5550132', ANSWERS.city, folder]) {
    assert.ok(!seen.toLowerCase().includes(value.toLowerCase()), value);
  }
});

/**
 * The text is inserted in one piece, not typed, so its line breaks do not act as presses of Enter;
 * only the last step sends the message.
 */
async function say(ui: DrivenPage, text: string): Promise<void> {
  await ui.click('textarea');
  await ui.send('Input.insertText', { text });
  await ui.press('Enter');
}

/**
 * Files come in as a paste, which needs no file dialog. The name is put into the page's script as
 * it stands, so it must be free of quotes.
 */
async function attach(ui: DrivenPage, name: string): Promise<void> {
  await ui.waitFor('document.querySelector(".composer textarea")');
  await ui.evaluate(`(() => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(['Dear team'], '${name}'));
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
    document.querySelector('.composer textarea').dispatchEvent(event);
  })()`);
  // The button shows that the composer has the file; without this wait the next message could
  // leave before it.
  await ui.waitFor(`document.querySelector('.composer [aria-label="Remove ${name}"]')`);
}

/** Of a file, its name. */
async function fieldsOf(request: AsyncIterable<Buffer> & { headers: NodeJS.Dict<string | string[]> }) {
  const body: Buffer[] = [];
  for await (const piece of request) body.push(piece);
  // The boundary between the parts stands in this header, and without it the body cannot be split.
  const headers = { 'content-type': String(request.headers['content-type']) };
  // A Response is built only for its parser of multipart forms. Were a field name to come twice,
  // the record would keep the last value.
  const form = await new Response(Buffer.concat(body), { headers }).formData();
  return Object.fromEntries([...form].map(([name, value]) => [name, typeof value === 'string' ? value : value.name]));
}
