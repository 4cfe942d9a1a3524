/*
 * Scans pages in a browser through the bridge and checks what `scanPage` reads from them with the
 * whole chain of adapters. One server, page and bridge serve all tests: the server answers with
 * what `html` holds at that moment and hands requests for a form's definition to `vendor`. A test
 * therefore sets these variables first, then navigates, then scans, and the tests rely on running
 * one after another. The table of cases compares fields as short texts; the tests after it cover
 * frames, a page that changes during a scan, and how a definition is fetched, kept, dropped or
 * cancelled.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { evaluate, startTestPages, type TestPages } from '../../../../shell/chromium/testing/pages.ts';
import type { Page } from '../../../../shell/types.ts';
import { openTestBridge } from '../../../browser/testing.ts';
import type { FormField, PageFetch } from './form-adapter.ts';
import { FORM_ADAPTERS } from './registry.ts';
import { fetchFor, type PageScanOptions, scanPage } from './scan-page.ts';

/**
 * Its controller is not kept, so nothing can abort it: for scans that are to run to their end.
 */
const NEVER = new AbortController().signal;

/**
 * These are set once in `before` and shared by the tests, so a test that alters one of them has to
 * put it back.
 */
let engine: TestPages;
let page: Page;
let bridge: Awaited<ReturnType<typeof openTestBridge>>;
/**
 * Content of the next page. The server reads it at each request, so a change shows only after a
 * navigation.
 */
let html: string;
/** Answers for the vendor of a form. */
let vendor: (response: ServerResponse) => void;

before(async () => {
  engine = await startTestPages(({ url }, response) => {
    // Comes before the page is written, because `vendor` chooses status, headers and body itself.
    // A test whose scan may ask for a definition has to set it beforehand.
    if (url?.startsWith('/embed/job_app?')) return vendor(response);
    const inFrame = '<form><label>Referee <input required></label></form>';
    response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' });
    response.end(`<!doctype html><title>Apply</title>${url === '/frame' ? inFrame : html}`);
  });
  page = engine.openPage();
  bridge = await openTestBridge(page);
});
after(async () => {
  // The bridge goes first, since it works on a page that belongs to the engine.
  await bridge.close();
  await engine.close();
});

/**
 * Each scan gets an empty store of definitions and a fetcher that fails, so a test reads the page
 * alone unless it passes its own. `options` is spread last and therefore wins over these defaults.
 */
async function scan(options: Partial<PageScanOptions> = {}) {
  const fetcher = () => Promise.reject(new Error('nothing to fetch'));
  return scanPage({ bridge, chain: FORM_ADAPTERS, schemas: new Map(), fetcher, signal: NEVER, ...options });
}

/**
 * The content has to be set before the navigation that requests it; the other order would scan the
 * page of the test before.
 */
async function scanOf(content: string) {
  html = content;
  await bridge.navigate(engine.site);
  return scan();
}

/** Such as `radio-group Gender*: Male | Female`. */
function asRead({ role, label, required, needsInput, options = [] }: FormField): string {
  // An option is either a plain text or an object that carries one; both are shown by their text
  // alone.
  const texts = options.map((option) => (typeof option === 'string' ? option : option.text));
  // The star follows the label without a space. `First name*` is thus a required field, while
  // `Full name *` in a case below is a field that is not marked as required and whose label still
  // holds the star.
  const marks = `${required ? '*' : ''}${needsInput ? ' (by hand)' : ''}`;
  return `${role} ${label}${marks}${texts.length > 0 ? `: ${texts.join(' | ')}` : ''}`;
}

/**
 * `fields` is the full list in the order of the page, so a control of `html` that is missing there
 * is expected to be skipped. In the first case these are the bare `<input>`, `Search jobs` and the
 * search box, although that one is required, while `Years of paid search experience` stays. Labels
 * may also be made: the name `yearsOfExperience` gives `Years of experience`, and `Day` under the
 * legend `Birth` gives `Birth: Day`. Of the two fields under `Work`, `Street` gets the legend, as
 * `Home` has a `Street` too, but `Floor` does not.
 */
const cases: { name: string; html: string; fields: string[] }[] = [
  {
    name: 'labels of every kind, and the marks of required fields',
    html: `<label for="a">First name <i aria-hidden="true">*</i></label><input id="a" required>
      <label>Last name (optional) <input aria-required="true"></label>
      <div class="field"><label>Email</label><input type="email" placeholder="you@example.com"></div>
      <input placeholder="Nickname"> <input name="yearsOfExperience" type="number"> <input>
      <label for="b">Start</label><input type="date" id="b" required>
      <label>When did your job search begin? <input></label> <label>Search jobs <input></label>
      <label>Years of paid search experience <input required></label> <input type="search" placeholder="Search" required>
      <p id="c">Notes</p><div contenteditable aria-labelledby="c"></div>`,
    fields: [
      'text First name*',
      'text Last name*',
      'text Email',
      'text Nickname',
      'number Years of experience',
      'text Start*',
      'text When did your job search begin?',
      'text Years of paid search experience*',
      'textarea Notes',
    ],
  },
  {
    name: 'options and the questions they answer',
    html: `<label>Country <select required><option>Select...<option>Chad<option>Peru</select></label>
      <fieldset><legend>Work permit?</legend><label><input type="radio" name="p" required> Yes</label>
        <label><input type="radio" name="p"> No</label></fieldset>
      <p>Gender <b>*</b></p><label><input type="radio" name="g"> Female</label>
        <label><input type="radio" name="g"> Male</label>
      <p>Are you of full age?</p><button type="button">Yes</button><button type="button">No</button>
      <p>How did you hear of us?</p><label><input type="checkbox" name="x"> Friend</label>
        <label><input type="checkbox" name="y"> Web</label> <label><input type="checkbox" name="w"> Fair</label>
        <label><input type="checkbox" name="v"> Press</label> <label><input type="checkbox" name="u"> Other</label>
      <label>Skills <select multiple><option>Go<option>Rust</select></label>
      <label><input type="checkbox" name="z" required> I agree to the cookie policy</label>
      <label><input type="checkbox" name="t"> I agree to the terms, privacy and cookie policy</label>
      <label><input type="checkbox" name="c"> Allow cookies</label>`,
    fields: [
      'select Country*: Chad | Peru',
      'radio-group Work permit?*: Yes | No',
      'radio-group Gender: Female | Male',
      'radio-group Are you of full age?: Yes | No',
      'checkbox-group How did you hear of us?: Friend | Web | Fair | Press | Other',
      'select Skills (by hand): Go | Rust',
      'checkbox I agree to the cookie policy*',
      'checkbox I agree to the terms, privacy and cookie policy',
    ],
  },
  {
    name: 'questions that only stand before their fields, and captions that say too little alone',
    html: `<div><div>Full name<sup>*</sup></div><input name="f1"></div> <p>E-mail (required)<br><input name="mail"></p>
      <table><tr><th>Telefon<td><input name="t1"></table> <input name="city">
      <p>Sex <input type="radio" name="s" value="f"> Female<br><input type="radio" name="s" value="m"> Male</p>
      <div><label>Salary</label><div><span>EUR</span><input></div></div> <div><label>Bonus <b>a year</b> <input></label></div>
      <p><label>Shift</label> <input type="radio" name="t">Day <input type="radio" name="t">Night</p>
      <h3>Plan</h3><div><label><input type="radio" name="p"> Team</label> <label><input type="radio" name="p"> Solo</label></div>
      <fieldset><legend>Birth</legend><label>Day <input></label></fieldset>
      <fieldset><legend>Home</legend><label>Street <input></label></fieldset>
      <fieldset><legend>Work</legend><label>Street <input></label> <label>Floor <input></label></fieldset>`,
    fields: [
      'text Full name *',
      'text E-mail',
      'text Telefon',
      'text City',
      'radio-group Sex: Female | Male',
      'text Salary',
      'text Bonus a year',
      'radio-group Shift: Day | Night',
      'radio-group Plan: Team | Solo',
      'text Birth: Day',
      'text Home: Street',
      'text Work: Street',
      'text Floor',
    ],
  },
  {
    name: 'a placeholder as a name, but not an example',
    html: `<div><h2>Contact us</h2><input placeholder="First name"><input placeholder="Last name"></div>
      <div>Born in <input placeholder="MM"><input placeholder="YYYY"></div>
      <div>Employed from <input placeholder="MM/DD/YYYY"></div> <div>Employed until <input placeholder="MM/DD/YYYY"></div>`,
    fields: ['text First name', 'text Last name', 'text MM', 'text YYYY', 'text Employed from', 'text Employed until'],
  },
  {
    name: 'an editor with tools of its own',
    html: ['<label>Letter</label>', '<p>Motivation</p>']
      .map(
        (label) => `<div>${label}<div><div role="toolbar"><select style="display: none"><option>Large</select></div>
          <div><div contenteditable><p><br></p></div>
            <div class="ql-tooltip" style="display: none"><input><input></div></div></div></div>`,
      )
      .join(''),
    fields: ['textarea Letter', 'textarea Motivation'],
  },
  {
    name: 'the same questions about two jobs, each for itself',
    html: `${['First', 'Second']
      .map(
        (job) => `<fieldset><legend>${job}</legend><fieldset><legend>Still there</legend>
          <label><input type="checkbox"> Still there</label></fieldset></fieldset>
        <div><p>May we call them?</p><button type="button">Yes</button><button type="button">No</button></div>`,
      )
      .join('')}
      <fieldset><legend>Call me</legend><label><input type="radio" name="c"> Early</label>
        <label><input type="radio" name="c"> Early</label></fieldset>`,
    fields: [
      'checkbox First: Still there',
      'radio-group May we call them?: Yes | No',
      'checkbox Second: Still there',
      'radio-group May we call them?: Yes | No',
      'radio-group Call me: Early | Early',
    ],
  },
  {
    name: 'buttons that open a list of options, without the answer that they show',
    html: `<label for="s">Notice period*</label>
        <button type="button" aria-haspopup="listbox" id="s" aria-label="Notice period No Required">No</button>
      <p><b id="g">Gender</b> <button type="button" aria-haspopup="listbox" id="b" aria-labelledby="g b">Select</button></p>
      <div><label>Country</label><button type="button" aria-haspopup="listbox">Select a country</button></div>
      <label>City <input role="combobox"></label>
        <button type="button" aria-haspopup="listbox" tabindex="-1" aria-label="City">v</button>
      <button type="button" aria-haspopup="menu">More</button>`,
    fields: ['select Notice period', 'select Gender', 'select Country', 'select City'],
  },
  {
    name: 'files, seen or behind a button',
    html: `<label>Resume <input type="file" required></label>
      <div><button type="button">Attach a letter</button><input type="file" style="display: none"></div>`,
    fields: ['file Resume*', 'file Attach a letter'],
  },
  {
    name: 'boxes that only their labels show, but no traps and nothing around the page',
    html: `<style>.off, .boxes input { display: none }</style>
      <nav><label>Site <input></label></nav> <input name="q" aria-label="Jobs">
      <fieldset class="boxes"><legend>Licence?</legend><input type="radio" name="l" id="y"><label for="y">Yes</label>
        <input type="radio" name="l" id="n"><label for="n">No</label></fieldset>
      <fieldset class="boxes off"><legend>Which?</legend><input type="radio" name="w" id="v"><label for="v">A</label>
        <input type="radio" name="w" id="u"><label for="u">B</label></fieldset>
      <input name="website" class="off"> <label class="off">Company <input name="company"></label>
      <template><label>Template <input></label></template> <noscript><label>Old <input></label></noscript>`,
    fields: ['radio-group Licence?: Yes | No'],
  },
  {
    name: 'controls that share an id, or have one that needs care',
    html: `<label for="e">Email</label><input id="e"> <label for="e">Email again</label><input id="e">
      <label for="it's \\ &quot;]">Odd</label><input id="it's \\ &quot;]">`,
    fields: ['text Email', 'text Email again', 'text Odd'],
  },
  {
    name: 'a shadow tree where it stands',
    html: `<label>First <input></label>
      <div><template shadowrootmode="open"><label>Inner <input required></label></template></div>
      <label>Last <input></label>`,
    fields: ['text First', 'text Inner*', 'text Last'],
  },
  {
    name: 'a page that is nested deeply',
    html: `<script>document.write('<div>'.repeat(400) + '<label>Deep <input required></label>')</script>`,
    fields: ['text Deep*'],
  },
];

// Each entry becomes a test of its own, so one that fails does not hide the others.
for (const { name, html: content, fields } of cases) {
  test(`reads ${name}`, async () => {
    // The form is put around the content here, so the entries leave it out. The test of the frame
    // below calls `scanOf` directly and has no form around its content.
    const result = await scanOf(`<form>${content}</form>`);
    assert.deepEqual(result.fields.map(asRead), fields);
  });
}

// The page's own input is hidden, so the single field expected can only come from the frame, which
// the server fills with a required `Referee`.
test('keeps the controls of a frame apart from those of a page that shows none itself', async () => {
  const { fields } = await scanOf(`<input name="referee" hidden><iframe src="/frame"></iframe>`);
  assert.deepEqual(fields.map(asRead), ['text Referee*']);
  // The prefix keeps the id of a field in the frame distinct from one of the page itself.
  assert.match(fields[0]!.id, /^f1:/);
});

// A scan combines several answers about the page, and here the page moves on between them. If they
// were matched by position, a field would get the number of a neighbour.
test('each number is that of the control that was read, also on a page that changes meanwhile', async () => {
  const rows = Array.from({ length: 40 }, (_, at) => `<label>Row ${at} <input name="row${at}"></label>`).join('');
  html = `<form>${rows}</form>`;
  await bridge.navigate(engine.site);
  // Every millisecond the last element moves to the front and a new input without a name is put
  // before it. The fourth `.new` is removed, so at most three stay after a tick, and the 40 rows
  // change places but not their count. `void` drops the timer's id, so the expression has no
  // value.
  await evaluate(
    page,
    `void setInterval(() => {
      const form = document.forms[0];
      form.prepend(form.lastElementChild);
      form.insertAdjacentHTML('afterbegin', '<input class="new">');
      form.querySelectorAll('.new')[3]?.remove();
    }, 1)`,
  );
  // Whether a change falls between two answers is a matter of timing, so one scan that passes
  // would say little.
  for (let round = 0; round < 5; round++) {
    const { fields, targets } = await scan();
    // The added inputs have neither label nor name and must not appear among the fields.
    assert.equal(fields.length, 40);
    for (const { id, label } of fields) {
      // Asks the element behind the number for its own `name`, with the element as `this`. The
      // label alone would not show that the number belongs to another row.
      const name = await bridge.callOnRef(targets.get(id)!.backendId!, function (this: { name: string }) {
        return this.name;
      });
      // Label and name carry the same row number: `Row 7` has to lead to the input `row7`.
      assert.equal(name, label.replace('Row ', 'row'));
    }
  }
});

/**
 * The address that the scan is told; the page itself comes from the local server.
 */
const JOB = 'https://boards.greenhouse.io/acme/jobs/1000001';
/**
 * Read once on loading, from a path relative to this folder, so the directory in which the tests
 * are started does not matter.
 */
const DEFINITION = readFileSync(join(import.meta.dirname, 'greenhouse/embed.page.html'), 'utf8');

/** Scans a form as if it lay with its vendor, whom the program then asks over a real connection. */
async function scanOfJob({ signal = NEVER, schemas = new Map<string, unknown>(), url = async () => JOB } = {}) {
  // The page shows one field only. More than one in the result can therefore come only from the
  // definition, which is how `defined` and `as shown` are told apart below.
  html = '<form id="application-form"><label for="first_name">First Name</label><input id="first_name"></form>';
  await bridge.navigate(engine.site);
  const ask = fetchFor(signal);
  // Only scheme and host are replaced, the two dots standing for the slashes. Path and query stay,
  // so a request for `/embed/job_app?` reaches `vendor` on the local server.
  const fetcher: PageFetch = (address, options) => ask(address.replace(/^https:..[^/]+/, engine.site), options);
  const own = bridge.url;
  // Replaced after the navigation, so that the page loads from the local server and only the scan
  // sees the other address.
  bridge.url = url;
  try {
    const { adapter, fields } = await scan({ fetcher, signal, schemas });
    return `${adapter}, ${fields.length > 1 ? 'defined' : 'as shown'}`;
  } finally {
    // The bridge is shared, so its own `url` has to return also when the scan rejects, as it does
    // in the last test.
    bridge.url = own;
  }
}

// Four scans share one store of definitions. The first two requests fail and leave nothing behind,
// so the next scan asks again; the third succeeds, and the fourth scan does without a request.
test('the definition of a form is fetched once, and again after a failure', async () => {
  // The redirect leads back to a path that `vendor` answers. Following it would use up a second
  // answer within the first scan, so `after 1` shows that it is not followed.
  const answers: [status: number, headers: Record<string, string>][] = [
    [302, { location: `${engine.site}/embed/job_app?moved` }],
    [500, {}],
    [200, {}],
  ];
  // Counts the requests and picks the answer for each. There is none for a fourth, which the last
  // scan must not need.
  let asked = 0;
  vendor = (response) => void response.writeHead(...answers[asked++]!).end(DEFINITION);
  const schemas = new Map<string, unknown>();
  const seen: string[] = [];
  // The text is built from left to right, so `asked` is read after the scan has ended and includes
  // its request.
  for (let round = 0; round < 4; round++) seen.push(`${await scanOfJob({ schemas })} after ${asked}`);
  assert.deepEqual(seen, [
    'greenhouse, as shown after 1',
    'greenhouse, as shown after 2',
    'greenhouse, defined after 3',
    'greenhouse, defined after 3',
  ]);
});

// The address changes while the definition is on its way: it is `JOB` until the vendor is asked
// and `JOB` with a `2` at its end from then on. The adapter still reads the page, but only with
// the field it shows.
test('a definition that comes after the user has left the page is not used there', async () => {
  let address = JOB;
  vendor = (response) => {
    address = `${JOB}2`;
    response.end(DEFINITION);
  };
  assert.equal(await scanOfJob({ url: async () => address }), 'greenhouse, as shown');
});

// The vendor never answers and aborts the run as soon as it is asked, so the scan is certain to be
// waiting at that moment.
test('a scan that waits for a definition ends with its run', async () => {
  const run = new AbortController();
  // The function given to a promise runs at once, so `vendor` is in place before the scan below
  // starts.
  const isClosed = new Promise((resolve) => {
    vendor = (response) => {
      response.on('close', resolve);
      run.abort();
    };
  });
  await assert.rejects(scanOfJob({ signal: run.signal }), { name: 'AbortError' });
  // The response is never ended here, so `close` comes only when the connection is dropped.
  // Without this wait the test would pass even if the scan rejected but left its request open.
  await isClosed;
});
