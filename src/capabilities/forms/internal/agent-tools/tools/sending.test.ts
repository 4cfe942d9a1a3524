import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { startTestPages, type TestPages } from '../../../../../shell/chromium/testing/pages.ts';
import { openTestBridge } from '../../../../browser/testing.ts';
import type { PrivateFillRun } from '../fill-run.ts';
import { uploadProfileFiles } from '../profile-upload.ts';
import { createTabFillRun } from '../tab-fill-run.ts';
import { answerOf } from '../testing-calls.ts';

const REFUSAL = 'This would send the form. Call submit for that, once the user has asked for it.';
const refused = { ok: false, error: REFUSAL };
const KEY_PRESSED = {
  ok: true,
  advice: 'Only a key was pressed. If the page has not taken it, click the button that is meant, then call submit.',
};

/** A page notes in its title what was pressed. */
const FIELDS = '<label>Name <input id="name"></label> <label>City <input></label>';
const button = (name: string, rest = '') => `<button onclick="note('${name}')" ${rest}>${name}</button>`;
const form = (content: string) => `<form onsubmit="note('sent'); return false">${content}</form>`;

let engine: TestPages;
let tab: { tabId: string; bridge: Awaited<ReturnType<typeof openTestBridge>> };
let body = '';
const scannedForms = new Set<string>();
const folder = mkdtempSync(join(tmpdir(), 'zivra-sending-'));

before(async () => {
  engine = await startTestPages((_request, response) => {
    response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(`<!doctype html><title>-</title>
      <script>const note = (step) => { document.title += ' ' + step; };</script>${body}`);
  });
  tab = { tabId: 'tab', bridge: await openTestBridge(engine.openPage()) };
});
after(async () => {
  await tab.bridge.close();
  await engine.close();
  rmSync(folder, { recursive: true });
});

function startRun(profile = {}): PrivateFillRun {
  const signal = new AbortController().signal;
  return createTabFillRun({ source: { current: async () => tab }, profile, signal, scannedForms });
}

async function show(content: string, host = '127.0.0.1'): Promise<void> {
  body = content;
  await tab.bridge.navigate(engine.site.replace('127.0.0.1', host));
}

const notes = async () => String(await tab.bridge.evaluate('document.title')).replace(/^- ?/, '');

const search = form(`<input aria-label="Search"> ${button('Apply filter')}`);
const pages = [
  { name: 'an "Apply" above the form only leads there', content: button('Apply') + form(FIELDS + button('Submit')) },
  { name: 'the form goes before a search', content: search + form(FIELDS + button('Submit')) },
  {
    name: 'a form that goes on goes before an "Apply" above it',
    content: button('Apply') + form(FIELDS + button('Next')),
  },
  { name: 'sending goes before going on', content: FIELDS + button('Next') + button('Submit') },
  { name: 'a button may stand below its form', content: button('Apply') + form(FIELDS) + button('Submit') },
  {
    name: 'a box beside the button has its name',
    content: form(`${FIELDS}<input type="checkbox" name="a">${button('Submit', 'name="a"')}`),
  },
  {
    name: 'one with any name sends its form',
    content: search + form(FIELDS + button('Cancel') + button('Sign up')),
    pressed: 'Sign up',
  },
  {
    name: 'a pause may send the form, too',
    content: form(FIELDS + button('Save now and finish later') + button('Submit')),
  },
  {
    name: 'what comes later may be the payment',
    content: search + form(FIELDS + button('Book now, pay later')),
    pressed: 'Book now, pay later',
  },
  {
    name: 'a discount code and a calendar have buttons of their own',
    content: form(FIELDS + button('Apply', 'type="button"') + button('Next month', 'type="button"') + button('Order')),
    pressed: 'Order',
  },
  {
    name: 'the one that sends comes with the last step',
    content: form(FIELDS + button('Next', 'type="button"') + button('Submit', 'hidden')),
    pressed: 'Next',
  },
  {
    name: 'a script sends it',
    content: form(FIELDS + button('Add another') + button('Submit application', 'type="button"')),
    pressed: 'Submit application',
  },
  {
    name: 'a script sends it, under a name that can also be that of a discount',
    content: form(FIELDS + button('Add another') + button('Apply now', 'type="button"')),
    pressed: 'Apply now',
  },
  {
    name: 'a script goes on',
    content: form(FIELDS + button('Show password') + button('Next', 'type="button"')),
    pressed: 'Next',
  },
  {
    name: 'a draft is not the end of a step',
    content: form(FIELDS + button('Save draft') + button('Next', 'type="button"')),
    pressed: 'Next',
  },
  {
    name: 'a message has no form at times',
    content: FIELDS + button('Send code') + button('Attach') + button('Send'),
    pressed: 'Send',
  },
  {
    name: 'the last step may stand in no form, between a search and a newsletter',
    content: `${form(FIELDS + button('Search'))} ${button('Back')} ${button('Submit')}
      ${form(`<input aria-label="Email">${FIELDS}${button('Subscribe')}`)}`,
  },
  {
    name: 'a newsletter may have the name of a sender too',
    content: button('Submit application') + form(`<input aria-label="Email">${button('Submit')}`),
    pressed: 'Submit application',
  },
  {
    name: 'a question about it and a pause may have its name in theirs',
    content: `${form(FIELDS + FIELDS + button('Finish application later', 'type="button"') + button('Submit'))}
      ${button('What happens after I submit my application?')} ${button('How to submit your application')}`,
  },
  {
    name: 'a link to the form does not send it',
    content: `<a href="#form">Submit application</a>${form(FIELDS + button('Sign up'))}`,
    pressed: 'Sign up',
  },
];
for (const { name, content, pressed = content.includes('>Submit<') ? 'Submit' : 'Next' } of pages) {
  test(`submit presses the form's own button: ${name}`, async () => {
    await show(content);
    assert.deepEqual(await answerOf(startRun(), 'submit'), { ok: true });
    assert.equal((await notes()).replace(/ sent$/, ''), pressed);
  });
}

test('submit presses no "Save" or "Share" beside the button that leads on, and none for something else', async () => {
  for (const { content, pressed } of [
    { content: FIELDS + button('Save') + button('Next'), pressed: 'Next' },
    { content: FIELDS + button('Upload') + button('Sign up'), pressed: 'Sign up' },
    { content: FIELDS + button('Go') + button('Share'), pressed: '' },
  ]) {
    await show(content);
    const run = startRun();
    await answerOf(run, 'scan_form');
    await answerOf(run, 'fill_field', { label: 'Name', value: 'Ada' });
    await answerOf(run, 'submit');
    assert.equal(await notes(), pressed);
  }
});

test('submit knows the button that sends a form by a script in several languages', async () => {
  for (const [next, send] of [
    ['Continue', 'Complete application'],
    ['Weiter', 'Bewerbung absenden'],
    ['Étape suivante', 'Envoyer ma candidature'],
    ['Siguiente', 'Enviar solicitud'],
    ['Avançar', 'Enviar inscrição'],
    ['Avanti', 'Invia candidatura'],
    ['Volgende', 'Sollicitatie versturen'],
    ['Następny krok', 'Wyślij zgłoszenie'],
  ] as const) {
    await show(button('Terminar sessão') + FIELDS + button('Info') + button(next) + button(send));
    assert.deepEqual(await answerOf(startRun(), 'submit'), { ok: true }, send);
    assert.equal(await notes(), send);
    await show(FIELDS + button('Info') + button(next));
    assert.deepEqual(await answerOf(startRun(), 'submit'), { ok: true }, next);
    assert.equal(await notes(), next);
  }
});

const application =
  search + form(FIELDS + button('Save', 'type="button"') + button('Submit application', 'aria-label="Apply now"'));
test('only submit sends a form that was scanned, also in a later run', async () => {
  await show(application);
  assert.deepEqual(await answerOf(startRun(), 'click', { target: 'Apply now' }), { ok: true });
  assert.equal(await notes(), 'Submit application sent');

  await show(application);
  await answerOf(startRun(), 'scan_form');
  const run = startRun();
  const { snapshot } = (await answerOf(run, 'snapshot')) as { snapshot: string };
  const [, ref] = /"Apply now" .*ref=(e\d+)/.exec(snapshot)!;
  const names = ['apply now', 'submit application', 'Submit'];
  for (const click of [...names.map((target) => ({ target })), { target: 'Apply now', ref }]) {
    assert.deepEqual(await answerOf(run, 'click', click), refused, JSON.stringify(click));
  }
  await answerOf(run, 'fill_field', { label: 'Name', value: 'Ada' });
  assert.deepEqual(await answerOf(run, 'press_key', { key: 'Enter' }), refused);
  await tab.bridge.evaluate(`document.querySelector('[aria-label="Apply now"]').focus()`);
  assert.deepEqual(await answerOf(run, 'press_key', { key: 'Space' }), refused);
  assert.equal(await notes(), '');
  for (const target of ['Save', 'Apply filter'])
    assert.deepEqual(await answerOf(run, 'click', { target }), { ok: true });
  assert.equal(await notes(), 'Save Apply filter sent');
});

const mail = `<div contenteditable role="textbox" aria-label="Body"><br></div>${button('Send')}`;
const nextDay = button('Next day');
for (const { name, content } of [
  { name: 'a search', content: search + mail },
  { name: 'a calendar before it', content: nextDay + mail },
  { name: 'a header that sends feedback', content: `<header>${button('Send feedback')}</header>${mail}` },
  { name: 'a button that schedules it', content: button('Schedule send') + mail },
  { name: 'a feed that sends its posts on', content: `${button('Send to friends')}<div>${mail}</div>` },
  { name: 'a calendar after it, and more fields', content: `${search}<div>${FIELDS}${mail}</div>${nextDay}` },
]) {
  test(`only submit sends a mail that was written, beside ${name}`, async () => {
    await show(content);
    const run = startRun();
    await answerOf(run, 'scan_form');
    await answerOf(run, 'fill_field', { label: 'Body', value: 'I agree.' });
    assert.deepEqual(await answerOf(run, 'click', { target: 'Send' }), refused);
    for (const key of ['Control+Enter', 'Alt+s']) assert.deepEqual(await answerOf(run, 'press_key', { key }), refused);
    assert.deepEqual(await answerOf(run, 'submit'), { ok: true });
    assert.equal(await notes(), 'Send');
  });
}

test('only submit sends a draft that nothing was scanned for', async () => {
  const onkeydown = `if (event.ctrlKey && event.key === 'Enter') note('Send')`;
  await show(`<input aria-label="To" value="anna@example.com">
    <div contenteditable role="textbox" aria-label="Message" onkeydown="${onkeydown}">I am late.</div>${button('Send')}`);
  const run = startRun();
  assert.deepEqual(await answerOf(run, 'click', { target: 'Send' }), refused);
  await answerOf(run, 'click', { target: 'Message' });
  assert.deepEqual([await answerOf(run, 'press_key', { key: 'Control+Enter' }), await notes()], [refused, '']);
  assert.equal(((await answerOf(run, 'submit')) as { ok: boolean }).ok, true);
  assert.equal(await notes(), 'Send');
});

test('only submit invites the guests of an event, also beside "Don\'t send"', async () => {
  for (const [no, yes] of [
    ["Don't send", 'Send'],
    ['Nicht senden', 'Senden'],
  ] as const) {
    await show(`<input aria-label="Guests"><button onclick="document.querySelector('dialog').show()">Save</button>
      <dialog>Invite the guests? <button onclick="note('no')">${no}</button> ${button(yes)}</dialog>`);
    const run = startRun();
    await answerOf(run, 'scan_form');
    await answerOf(run, 'fill_field', { label: 'Guests', value: 'bob@example.com' });
    await answerOf(run, 'click', { target: 'Save' });
    assert.deepEqual([await answerOf(run, 'click', { target: yes }), await notes()], [refused, '']);
    assert.deepEqual([await answerOf(run, 'submit'), await notes()], [{ ok: true }, yes]);
  }
});

test('only submit sends what is written in a form, though Enter can, too', async () => {
  for (const [field, key] of [
    ['<div contenteditable role="textbox" aria-label="Message"><br></div>', 'Enter'],
    ['<textarea aria-label="Message"></textarea>', 'Control+Enter'],
  ] as const) {
    await show(form(field + button('Comment')));
    const run = startRun();
    await answerOf(run, 'scan_form');
    await answerOf(run, 'fill_field', { label: 'Message', value: 'I agree.' });
    assert.deepEqual(await answerOf(run, 'press_key', { key }), refused, key);
  }
});

const writer = (name: string, rest = '') =>
  `<div contenteditable role="textbox" aria-label="${name}" ${rest}><br></div>`;
const byKey = `<script>onkeydown = (event) => { if (event.key === 'Enter') note('entered'); }</script>`;
for (const { name, content, field, key = 'Enter' } of [
  { name: 'a chat', content: writer('Type a message') + button('Emoji'), field: 'Type a message' },
  { name: 'a comment', content: form('<input aria-label="Escribe un comentario">'), field: 'Escribe un comentario' },
  { name: 'a mail with another focus', content: writer('Body') + button('Bold'), field: 'Body', key: 'Control+Enter' },
]) {
  test(`only submit sends ${name} by a key, and only while there is something to send`, async () => {
    await show(content + byKey);
    const run = startRun();
    await answerOf(run, 'scan_form');
    await answerOf(run, 'fill_field', { label: field, value: 'I agree.' });
    if (key !== 'Enter') await answerOf(run, 'click', { target: 'Bold' });
    assert.deepEqual(await answerOf(run, 'press_key', { key }), refused);
    assert.deepEqual(await answerOf(run, 'submit'), KEY_PRESSED);
    assert.match(await notes(), /^(Bold )?entered( sent)?$/);

    assert.deepEqual(await answerOf(run, 'press_key', { key }), refused);
    await tab.bridge.evaluate(
      `for (const it of document.querySelectorAll('input, div')) it.value = it.textContent = ''`,
    );
    assert.deepEqual(await answerOf(run, 'submit'), { ok: false, error: 'no submit/next control found' });
    assert.deepEqual(await answerOf(run, 'press_key', { key }), { ok: true });
  });
}

test('only submit presses the last icon beside a letter, where none has a name', async () => {
  const icon = (name: string) =>
    `<button type="button" onclick="note('${name}')"><svg width="9" height="9"></svg></button>`;
  const text = '<textarea aria-label="Message"></textarea>';
  for (const [content, sender] of [
    [`<p>Bob: Lunch?</p><div>${icon('file')}${text}${icon('emoji')}${icon('send')}</div>`, 'send'],
    [`<p>Bob: Lunch?</p><div><div>${text}${icon('emoji')}</div><div>${icon('send')}</div></div>`, 'send'],
    [`<svg></svg>${text}${icon('send')}`, 'send'],
    [`<div>${text}${icon('send')}</div>${button('Buy now')}`, 'send'],
    [`<label>Quantity <input></label><div>${text}${icon('send')}</div>${button('Buy one')}`, 'send'],
    [`<div>${text}${icon('send')}</div><form>${FIELDS}${button('Sign up')}</form>`, 'send'],
    [`<div>${icon('bold')}${icon('link')}</div>${writer('Message')}`, null],
    [`<div>${text}<button aria-label="Send">➤</button>${icon('emoji')}</div>`, null],
  ] as const) {
    await show(content);
    const run = startRun();
    await answerOf(run, 'scan_form');
    await answerOf(run, 'fill_field', { label: 'Message', value: 'I agree.' });
    const { snapshot } = (await answerOf(run, 'snapshot')) as { snapshot: string };
    for (const [, ref] of snapshot.matchAll(/button "" .*?ref=(e\d+)/g)) {
      await answerOf(run, 'click', { target: 'button', ref });
    }
    const pressed = [...content.matchAll(/note\('(\w+)'\)/g)].map((it) => it[1]).filter((it) => it !== sender);
    assert.equal(await notes(), pressed.join(' '));
    if (sender) await answerOf(run, 'submit');
    if (sender) assert.equal(await notes(), [...pressed, sender].join(' '));
  }
});

test('Enter adds a line or an entry where nobody else reads it', async () => {
  for (const [label, content] of [
    ['New task', '<input aria-label="New task">'],
    ['New task', form('<input aria-label="New task">')],
    ['Tags', `<input aria-label="Tags">${button('Clear')}`],
    ['Document', writer('Document')],
    ['Message', writer('Message', 'aria-expanded="true"')],
  ] as const) {
    await show(content + byKey);
    const run = startRun();
    await answerOf(run, 'scan_form');
    await answerOf(run, 'fill_field', { label, value: 'Milk' });
    assert.deepEqual(await answerOf(run, 'press_key', { key: 'Enter' }), { ok: true }, content);
    assert.match(await notes(), /^entered/, content);
  }
});

test('a search is never taken for the form that was scanned', async () => {
  await show(`<main>${form(FIELDS + button('Sign up'))}</main>`);
  const run = startRun();
  await answerOf(run, 'scan_form');
  const searches = [
    `<div role="search">${form(FIELDS + button('Go'))}</div>`,
    form(`<input name="q"> ${button('Go')}`),
  ];
  for (const content of searches) {
    await tab.bridge.evaluate(`document.querySelector('main').innerHTML = ${JSON.stringify(content)}`);
    assert.deepEqual(await answerOf(run, 'click', { target: 'Go' }), { ok: true }, content);
    await tab.bridge.evaluate(`document.querySelector('main input').focus()`);
    assert.deepEqual(await answerOf(run, 'press_key', { key: 'Enter' }), { ok: true }, content);
  }
  assert.equal(await notes(), 'Go sent Go sent Go sent Go sent');
});

test('a button of a calendar or the like can be pressed, though the form has no clear sender', async () => {
  const popup = (role: string, rest = '') => `<div role="${role}">${rest}${button('Done', 'type="button"')}</div>`;
  const time = popup('dialog', '<input aria-label="Hour"> <input aria-label="Minute">');
  for (const content of [FIELDS + popup('listbox'), form(FIELDS + time), form(FIELDS) + time]) {
    await show(content);
    const run = startRun();
    await answerOf(run, 'scan_form');
    await answerOf(run, 'fill_field', { label: 'Name', value: 'Ada' });
    assert.deepEqual(await answerOf(run, 'click', { target: 'Done' }), { ok: true }, content);
  }
  await show(popup('dialog', FIELDS));
  const run = startRun();
  await answerOf(run, 'scan_form');
  assert.deepEqual(await answerOf(run, 'click', { target: 'Done' }), refused);
});

test('only submit has a mail sent later', async () => {
  const item = (name: string) => `<div role="menuitem" tabindex="0" onclick="note('${name}')">${name}</div>`;
  for (const target of ['Schedule send', 'Send later']) {
    await show(`${mail}<div role="menu">${item(target)}</div>`);
    const run = startRun();
    await answerOf(run, 'scan_form');
    await answerOf(run, 'fill_field', { label: 'Body', value: 'I agree.' });
    assert.deepEqual(await answerOf(run, 'click', { target }), refused, target);
    assert.deepEqual(await answerOf(run, 'submit'), { ok: true });
    assert.equal(await notes(), target);
  }
});

test('only submit presses any of the buttons that send a form, but a way out can be clicked', async () => {
  const run = startRun();
  for (const target of ['Accept', 'Decline']) {
    await show(form(`${FIELDS}<p>${button('Zurück')}<span>${button('Decline')}</span> ${button('Accept')}</p>`));
    await answerOf(run, 'scan_form');
    assert.deepEqual(await answerOf(run, 'click', { target }), refused, target);
    assert.deepEqual(await answerOf(run, 'click', { target: 'Zurück' }), { ok: true });
    assert.deepEqual(await answerOf(run, 'submit'), { ok: true });
    assert.equal(await notes(), `Zurück sent ${target} sent`);
  }

  await show(form(`<div>${FIELDS}${button('Add another')}</div> ${button('Submit')}`));
  await answerOf(run, 'scan_form');
  assert.deepEqual(await answerOf(run, 'click', { target: 'Add another' }), { ok: true });
});

test('submit presses the very button that was clicked by its ref, of several with one name', async () => {
  const comment = (name: string, rest = '') =>
    `<form onsubmit="note('${name}'); return false"><textarea aria-label="To ${name}"></textarea><button ${rest}>Submit</button></form>`;
  await show(['Ann', 'Bob', 'Eve'].map((name) => comment(name)).join(''));
  const run = startRun();
  await answerOf(run, 'scan_form');
  const { snapshot } = (await answerOf(run, 'snapshot', { interactive_only: false })) as { snapshot: string };
  const refs = (role: string) =>
    [...snapshot.matchAll(new RegExp(`${role} "Submit" .*?ref=(e\\d+)`, 'g'))].map((it) => it[1]);
  for (const ref of [refs('button')[1], refs('StaticText')[2]]) {
    assert.deepEqual(await answerOf(run, 'click', { target: 'Submit', ref }), refused);
    assert.deepEqual(await answerOf(run, 'submit'), { ok: true });
  }
  assert.equal(await notes(), 'Bob Eve');
});

test('of several products, the one that is clicked is bought', async () => {
  const product = (name: string, rest = '') =>
    `<p>${name} <button onclick="note('${name}')" ${rest}>Buy now</button></p>`;
  for (const content of [
    product('Red') + product('Blue'),
    product('Red', 'aria-label="Buy now: Red"') + product('Blue', 'aria-label="Buy now: Blue"'),
  ]) {
    await show(content);
    const run = startRun();
    const { error } = (await answerOf(run, 'click', { target: 'Buy now' })) as { error: string };
    assert.match(error, /^2 controls .* Take a snapshot and pass a ref\.$/);
    const { snapshot } = (await answerOf(run, 'snapshot')) as { snapshot: string };
    const [, name, ref] = [...snapshot.matchAll(/button "(.+?)".*?ref=(e\d+)/g)].at(-1)!;
    assert.deepEqual(await answerOf(run, 'click', { target: name, ref }), refused);
    await answerOf(run, 'submit');
    assert.equal(await notes(), 'Blue');
  }
});

test('submit presses what the user was told, also where the page has made it anew, and nothing else', async () => {
  const changes = [
    { change: '0', answer: { ok: true }, pressed: 'Send' },
    { change: `document.body.innerHTML += ''`, answer: { ok: true }, pressed: 'Send' },
    ...[
      `document.body.innerHTML = document.body.innerHTML.replaceAll('Send', 'Pay now')`,
      `document.querySelector('button').textContent = 'Pay now'`,
    ].map((change) => ({
      change,
      answer: {
        ok: false,
        error: 'the button that the user allowed is gone or has another name: read the page, then call submit',
      },
      pressed: '',
    })),
  ];
  for (const { change, answer, pressed } of changes) {
    await show(FIELDS + button('Send'));
    const run = startRun();
    await answerOf(run, 'scan_form');
    assert.deepEqual(await run.fill.agreed!.describe(run.fill), { button: 'Send' });
    await tab.bridge.evaluate(change);
    assert.deepEqual(await answerOf(run, 'submit'), answer);
    assert.equal(await notes(), pressed);
  }
});

test('submit presses what a click was kept from once, and only if no field was read or filled since', async () => {
  await show(
    form(`${FIELDS}<button>Accept</button><button>Decline</button>`).replace('sent', `'+event.submitter.textContent+'`),
  );
  const run = startRun();
  const later: [string, object][] = [
    ['submit', {}],
    ['scan_form', {}],
    ['fill_field', { label: 'Name', value: 'Ada' }],
  ];
  await answerOf(run, 'scan_form');
  for (const [tool, params] of later) {
    await tab.bridge.evaluate(`document.title = '-'`);
    assert.deepEqual(await answerOf(run, 'click', { target: 'Decline' }), refused);
    await answerOf(run, tool, params);
    await answerOf(run, 'submit');
    assert.equal(await notes(), tool === 'submit' ? 'Decline Accept' : 'Accept', tool);
  }
});

const boxes = '<input type="checkbox"> '.repeat(5);
const editor = '<div contenteditable role="textbox" aria-label="Name"><br></div>';
const google = button('Continue with Google', 'type="button"');
for (const { name, content, targets } of [
  {
    name: 'a letter, beside a larger form',
    content: (it: string) => form(boxes + button('Show')) + form(FIELDS + button(it)),
    targets: ['Send message', 'Post comment', 'Book', 'Apply as filter technician'],
  },
  {
    name: 'a form, beside a way to another site',
    content: (it: string) => form(google + FIELDS + button(it) + google + button('Continue shopping', 'type="button"')),
    targets: ['Create account'],
  },
  {
    name: 'fields that are in no form',
    content: (it: string) => FIELDS + button(it),
    targets: ['Place order', 'Pay now', 'Sign up', 'Book appointment', 'Jetzt kaufen', 'Passer la commande', 'Zapłać'],
  },
  {
    name: 'an editor that is in no form',
    content: (it: string) => search + editor + button(it),
    targets: ['Post', 'Comment', 'Reply', 'Antworten', 'Publicar'],
  },
  {
    name: 'a post, beside who may answer and what else goes with it',
    content: (it: string) => `${button('Everyone can reply')}${editor}${button('Close with comment')}${button(it)}`,
    targets: ['Post', 'Comment'],
  },
  {
    name: 'a review',
    content: (it: string) => form(FIELDS + button(it)),
    targets: ['Post review'],
  },
  {
    name: 'a text field that is in no form, beside a login',
    content: (it: string) =>
      `${form(`<input aria-label="User"><input type="password">${button('Log in')}`)}<p><textarea aria-label="Name"></textarea>${button(it)}</p>`,
    targets: ['Comment'],
  },
  {
    name: 'fields above pictures to go through',
    content: (it: string) => `${FIELDS}${button(it)}<section>${button('Next')}</section>`,
    targets: ['Sign up'],
  },
  {
    name: 'a form with a helper that has no type',
    content: (it: string) => form(`${FIELDS}<p>${button('Show')}</p><input>${button(it)}`),
    targets: ['Join'],
  },
]) {
  test(`only submit sends what was written in ${name}`, async () => {
    for (const target of targets) {
      await show(content(target));
      const run = startRun();
      await answerOf(run, 'scan_form');
      await answerOf(run, 'fill_field', { label: 'Name', value: 'Ada' });
      assert.deepEqual(await answerOf(run, 'press_key', { key: 'Enter' }), refused, target);
      assert.deepEqual(await answerOf(run, 'click', { target }), refused, target);
      await answerOf(run, 'scan_form'); // so that it has to find the button by itself
      assert.deepEqual(await answerOf(run, 'submit'), { ok: true }, target);
      assert.equal((await notes()).replace(/ sent$/, ''), target);
    }
  });
}

test('submit leaves the step that was written in once the page shows the next', async () => {
  const next = `<button type="button" onclick="one.hidden = true; two.hidden = false">Next</button>`;
  const steps = `<div id="one">${form(FIELDS + next)}</div> <div id="two" hidden>${form(boxes + button('Book'))}</div>`;
  await show(steps + button('Apply'));
  const run = startRun();
  await answerOf(run, 'scan_form');
  await answerOf(run, 'fill_field', { label: 'Name', value: 'Ada' });
  for (const [tool, params] of [
    ['click', { target: 'Next' }],
    ['submit', {}],
  ] as const) {
    assert.deepEqual(await answerOf(run, tool, params), { ok: true });
  }
  assert.equal(await notes(), 'Book sent');
});

test('a search with several fields and a button that opens a calendar ask for nothing', async () => {
  const run = startRun();
  const guests = button('2 guests', 'type="button"');
  for (const target of [
    'Search flights',
    'Find',
    'Filter',
    'Flüge suchen',
    'Rechercher',
    'Buscar',
    'Zoeken',
    'Szukaj',
  ]) {
    await show(form(FIELDS + guests + button(target)));
    await answerOf(run, 'scan_form');
    await answerOf(run, 'fill_field', { label: 'City', value: 'Rome' });
    assert.deepEqual(await answerOf(run, 'press_key', { key: 'Enter' }), { ok: true }, target);
    for (const it of ['2 guests', target])
      assert.deepEqual(await answerOf(run, 'click', { target: it }), { ok: true }, it);
    assert.equal(await notes(), `${target} sent 2 guests ${target} sent`);
  }

  await show(form(FIELDS + button('Pick a date', 'type="button" aria-haspopup="dialog"')) + button('Save'));
  await answerOf(run, 'scan_form');
  assert.deepEqual(await answerOf(run, 'click', { target: 'Pick a date' }), { ok: true });
});

test('an answer can be clicked whose text is a part of what the sender says', async () => {
  const option = (name: string) => `<p style="cursor: pointer" onclick="note('${name}')">${name}</p>`;
  await show(form(FIELDS + option('No') + option('5') + option('Now') + button('Apply now for 152')));
  const run = startRun();
  await answerOf(run, 'scan_form');
  for (const target of ['No', '5']) assert.deepEqual(await answerOf(run, 'click', { target }), { ok: true }, target);
  const { snapshot } = (await answerOf(run, 'snapshot', { interactive_only: false })) as { snapshot: string };
  const refOf = (text: string) => new RegExp(`StaticText "${text}" .*?ref=(e\\d+)`).exec(snapshot)![1];
  assert.deepEqual(await answerOf(run, 'click', { target: 'Now', ref: refOf('Now') }), { ok: true });
  const sender = 'Apply now for 152';
  assert.deepEqual(await answerOf(run, 'click', { target: sender, ref: refOf(sender) }), refused);
  assert.equal(await notes(), 'No 5 Now');
});

test('Enter does not send a form whose last step is still to come', async () => {
  await show(form(FIELDS + button('Next', 'type="button"') + button('Submit', 'hidden')));
  const run = startRun();
  await answerOf(run, 'scan_form');
  await answerOf(run, 'fill_field', { label: 'Name', value: 'Ada' });
  assert.deepEqual(await answerOf(run, 'press_key', { key: 'Enter' }), refused);
  assert.equal(await notes(), '');
});

for (const attributes of ['', 'aria-pressed="false"', 'type="button" onclick="this.form.requestSubmit()"']) {
  test(`no answer sends the form, though a <button ${attributes}> of it may look like one`, async () => {
    const answers = ['Accept', 'Decline'].map((it) => `<button ${attributes}>${it}</button>`).join('');
    await show(form(`${FIELDS}<p>I certify that my answers are true.</p>${answers}`));
    const run = startRun();
    const { fields } = (await answerOf(run, 'scan_form')) as { fields: { id: string; label: string }[] };
    const { id } = fields.find(({ label }) => label.startsWith('I certify'))!;
    const { ok } = (await answerOf(run, 'choose', { field_id: id, option: 'Accept' })) as { ok: boolean };
    assert.deepEqual([ok, await notes()], [false, '']);
    await tab.bridge.evaluate(`document.querySelector('button').click()`);
    assert.equal(await notes(), 'sent', 'the user can press it');
  });
}

test('Enter searches for what was filled in', async () => {
  await show(application);
  const run = startRun();
  await answerOf(run, 'scan_form');
  await answerOf(run, 'fill_field', { label: 'Search', value: 'lamps' });
  assert.deepEqual(await answerOf(run, 'press_key', { key: 'Enter' }), { ok: true });
  assert.equal(await notes(), 'Apply filter sent');
});

test('only submit sends a form whose button has another name, and one that has a file of the user', async () => {
  await show(form(FIELDS + button('Sign up')));
  await answerOf(startRun(), 'scan_form');
  assert.deepEqual(await answerOf(startRun(), 'click', { target: 'Sign up' }), refused);

  const resumePath = join(folder, 'CV.pdf');
  writeFileSync(resumePath, 'a resume');
  await show(form(`<label>Resume <input type="file" id="cv"></label> ${button('Apply')}`));
  await answerOf(startRun({ resumePath }), 'upload_files');
  assert.deepEqual(await answerOf(startRun(), 'click', { target: 'Apply' }), refused);
  assert.equal(await notes(), '');
});

const newsletter = form(`<label>Email <input></label> ${button('Subscribe')}`);
const post = (name: string) => form(button(name));
for (const { name, content, targets } of [
  {
    name: 'a page without fields',
    content: (it: string) => search + post(it) + newsletter,
    targets: [
      ...['Place order', 'Pay €39.90', 'Zahlungspflichtig bestellen', 'Payer', 'Confirmar reserva', 'Zamawiam'],
      ...['Agree and pay', 'Termin bestätigen', 'Confirmer et payer', 'Bevestigen en betalen', 'Kupuję i płacę'],
    ],
  },
  {
    name: 'a script behind a link',
    content: (it: string) => `<a href="#" onclick="note('${it}')">${it}</a>${newsletter}`,
    targets: ['Pay now'],
  },
]) {
  test(`only submit orders by ${name}, though nothing was scanned`, async () => {
    for (const target of targets) {
      scannedForms.clear();
      await show(content(target));
      const run = startRun();
      assert.deepEqual(await answerOf(run, 'click', { target }), refused, target);
      await answerOf(run, 'scan_form'); // so that it has to find the button by itself
      assert.deepEqual(await answerOf(run, 'submit'), { ok: true }, target);
      assert.equal((await notes()).replace(/ sent$/, ''), target);
    }
  });
}

test('the steps that only lead to an order ask for nothing', async () => {
  const link = (name: string, rest = '') => `<a href="#checkout" ${rest}>${name}</a>`;
  const steps = ['Add to cart', 'Proceed to checkout', 'Continue to payment', 'Orders', 'Bestellungen', 'Pay'];
  scannedForms.clear();
  const methods = ['Pay by card', 'Payer par carte', 'Pagar con tarjeta', 'How do I pay now?'];
  await show([...steps, ...methods].map((it) => post(it)).join('') + link('Buy now') + link('Pagar', 'role="button"'));
  for (const target of [...steps, ...methods, 'Buy now', 'Pagar']) {
    assert.deepEqual(await answerOf(startRun(), 'click', { target }), { ok: true }, target);
  }
  await show(`<label>Quantity <input></label> ${button('Buy now')}`);
  await tab.bridge.evaluate(`document.querySelector('input').focus()`);
  assert.deepEqual(await answerOf(startRun(), 'press_key', { key: 'Enter' }), { ok: true });
});

const UNCLEAR =
  'This page can also place an order. Click the button that is meant, then call submit if that is refused.';
const buy = button('Buy now');
const stars = '<label>Stars <select><option>4</option><option>5</option></select></label>';
const line = '<label>Line <input></label>';
const sendLine = `document.querySelector('input').value = ''`;
for (const { name, content, target = 'Buy now', after } of [
  { name: 'a rating', content: buy + form(stars + button('Submit review')), target: 'Submit review' },
  {
    name: 'a rating smaller than its form',
    content: form(boxes + buy) + form(stars + button('Submit review')),
    target: 'Submit review',
  },
  { name: 'a rating without a form', content: stars + button('Rate') + buy },
  { name: 'a form around it all', content: form(`<p>${buy}</p><p>${FIELDS}${button('Subscribe')}</p>`) },
  { name: 'another order', content: form(buy) + form(button('Pay now')) },
  { name: 'a line with a button of any name', content: line + button('Check') + buy, after: '' },
  { name: 'a line that only has its Enter', content: line + buy, after: '' },
  {
    name: 'a chat with a quantity',
    content: line.replace('input', 'input placeholder="Message"') + stars + buy,
    after: '',
  },
  {
    name: 'a chat that shows its name as a placeholder',
    content: writer('Line', 'data-placeholder="Message"') + stars + buy,
    after: '',
  },
  { name: 'a line that was sent', content: buy + line, after: sendLine },
]) {
  test(`submit orders nothing by itself beside ${name}`, async () => {
    await show(content);
    const run = startRun();
    await answerOf(run, 'scan_form');
    if (after !== undefined) await answerOf(run, 'fill_field', { label: 'Line', value: '10115' });
    if (after) await tab.bridge.evaluate(after);
    assert.deepEqual(await answerOf(run, 'submit'), { ok: false, error: UNCLEAR });
    assert.deepEqual(await answerOf(run, 'click', { target }), refused);
    assert.deepEqual(await answerOf(run, 'submit'), { ok: true });
    assert.equal((await notes()).replace(/ sent$/, ''), target);
  });
}

for (const { name, content, entered, submitted, pressed = 'entered' } of [
  { name: 'a line below it is entered', content: buy + line, entered: { ok: true } },
  { name: 'a chat below it is sent', content: buy + line.replace('Line', 'Line for your message'), entered: refused },
  { name: 'a line above it may order, and has only its Enter', content: line + buy, entered: refused },
  {
    name: 'lines above a booking may be for another button',
    content: line + line.replace('Line', 'Date') + button('Check') + button('Reserve'),
    entered: refused,
  },
  {
    name: 'a line of a form without a button may order',
    content: form(line + stars) + buy,
    entered: refused,
    pressed: 'entered sent',
  },
  {
    name: 'a line of its form may be for another button',
    content: form(line + button('Check', 'type="button"') + buy),
    entered: refused,
    submitted: { ok: false, error: UNCLEAR },
    pressed: '',
  },
]) {
  test(`Enter in a field is no wish to order: ${name}`, async () => {
    await show(content + byKey);
    const run = startRun();
    await answerOf(run, 'scan_form');
    await answerOf(run, 'fill_field', { label: /<label>([^<]+) </.exec(content)![1], value: '10115' });
    assert.deepEqual(await answerOf(run, 'press_key', { key: 'Enter' }), entered);
    if (!entered.ok) assert.deepEqual(await answerOf(run, 'submit'), submitted ?? KEY_PRESSED);
    assert.equal(await notes(), pressed);
  });
}

test('submit goes on with what was written, and buys nothing beside it', async () => {
  const name = '<label>Name <input></label><label>Street <input></label>';
  for (const [next, result] of [
    ['Continue', { ok: true }],
    ['Get started', { ok: false, error: UNCLEAR }],
  ] as const) {
    await show(`${name}${button(next)}${button('Buy gift card')}`);
    const run = startRun();
    await answerOf(run, 'scan_form');
    await answerOf(run, 'fill_field', { label: 'Name', value: 'Avery' });
    assert.deepEqual(await answerOf(run, 'submit'), result);
    assert.equal(await notes(), result.ok ? next : '');
  }
});

test('submit presses no newsletter for what was written outside of any form', async () => {
  await show(
    `<label>Name <input></label>${button('Get started')}${form(`<input type="email">${button('Subscribe')}`)}`,
  );
  const run = startRun();
  await answerOf(run, 'scan_form');
  await answerOf(run, 'fill_field', { label: 'Name', value: 'Avery' });
  assert.deepEqual(await answerOf(run, 'submit'), { ok: false, error: 'no submit/next control found' });
});

test('submit sends what was written, and not the order beside it', async () => {
  await show(button('Buy now') + form(`<textarea aria-label="Review"></textarea>${button('Publish')}`));
  const run = startRun();
  await answerOf(run, 'scan_form');
  await answerOf(run, 'fill_field', { label: 'Review', value: 'Bright.' });
  await answerOf(run, 'submit');
  assert.equal(await notes(), 'Publish sent');
});

test('only submit sends the last step of a form that was scanned, also on a page without fields', async () => {
  const run = startRun();
  await show(form(FIELDS + button('Next')));
  await answerOf(run, 'scan_form');
  const review = search + form(`<input type="hidden" name="id"> ${button('Submit application')}`);
  await show(review);
  const target = 'Submit application';
  assert.deepEqual(await answerOf(run, 'click', { target }), refused);
  assert.deepEqual(await answerOf(run, 'click', { target: 'Apply filter' }), { ok: true });
  await answerOf(run, 'scan_form');
  assert.deepEqual(await answerOf(run, 'click', { target }), refused);
  assert.deepEqual(await answerOf(run, 'submit'), { ok: true });
  assert.equal(await notes(), 'Apply filter sent Submit application sent');

  await show(search + form(button('Apply now'))); // the next job
  for (const target of ['Apply filter', 'Apply now']) {
    assert.deepEqual(await answerOf(startRun(), 'click', { target }), { ok: true });
  }
  await show(review, 'localhost');
  assert.deepEqual(await answerOf(startRun(), 'click', { target }), { ok: true });
});

test('only submit sends a form beside buttons that lead elsewhere', async () => {
  const choice = (name: string) => `<label>${name} <select><option>1</option><option>2</option></select></label>`;
  const cases = [
    { content: form(choice('Guests') + choice('Day') + button('Reserve')) + button('Next'), target: 'Reserve' },
    { content: FIELDS + button('Next month') + button('Book a table'), target: 'Book a table' },
    { content: form(FIELDS + button('Sign up') + button('Sign up with Google', 'type="button"')), target: 'Sign up' },
  ];
  for (const { content, target } of cases) {
    await show(content);
    const run = startRun();
    await answerOf(run, 'scan_form');
    const first = target === 'Reserve' ? { label: 'Guests', value: '2' } : { label: 'Name', value: 'Ada' };
    await answerOf(run, 'fill_field', first);
    assert.deepEqual(await answerOf(run, 'click', { target }), refused, target);
    await answerOf(run, 'submit');
    assert.equal((await notes()).replace(' sent', ''), target);
  }
});

test('only submit confirms a booking whose fields a script has taken away', async () => {
  const review = `document.body.innerHTML = document.querySelector('template').innerHTML`;
  await show(`<main>${FIELDS}<button onclick="${review}">Continue</button></main>
    <template><p>Ada, Monday</p>${button('Back')}${button('Confirm')}</template>`);
  const run = startRun();
  await answerOf(run, 'scan_form');
  await answerOf(run, 'fill_field', { label: 'Name', value: 'Ada' });
  assert.deepEqual(await answerOf(run, 'click', { target: 'Continue' }), { ok: true });
  await answerOf(run, 'scan_form');
  assert.deepEqual(await answerOf(run, 'click', { target: 'Confirm' }), refused);
  await answerOf(run, 'submit');
  assert.equal(await notes(), 'Confirm');
});

test('the key that the user allowed goes to the message, wherever they have clicked meanwhile', async () => {
  await show(writer('Type a message') + button('Delete chat') + byKey);
  const run = startRun();
  await answerOf(run, 'scan_form');
  await answerOf(run, 'fill_field', { label: 'Type a message', value: 'I agree.' });
  assert.deepEqual(await answerOf(run, 'press_key', { key: 'Enter' }), refused);
  assert.deepEqual(await run.fill.agreed!.describe(run.fill), { button: 'Enter key' });
  await tab.bridge.evaluate(`document.querySelector('button').focus()`);
  assert.deepEqual(await answerOf(run, 'submit'), KEY_PRESSED);
  assert.equal(await notes(), 'entered');
});

test('no click presses what the user did not let submit press', async () => {
  await show(form(FIELDS + button('Continue')));
  const run = startRun();
  await answerOf(run, 'scan_form');
  await answerOf(run, 'fill_field', { label: 'Name', value: 'Ada' });
  assert.deepEqual(await run.fill.agreed!.describe(run.fill), { button: 'Continue' });
  run.fill.agreed!.forget();
  assert.deepEqual(await answerOf(run, 'click', { target: 'Continue' }), refused);
  assert.deepEqual(await answerOf(run, 'submit'), { ok: true });
  assert.deepEqual(await answerOf(run, 'click', { target: 'Continue' }), { ok: true });

  scannedForms.clear();
  await show(form(FIELDS + button('Continue')), 'localhost');
  const other = startRun();
  await other.fill.agreed!.describe(other.fill);
  other.fill.agreed!.forget();
  assert.deepEqual(await answerOf(other, 'click', { target: 'Continue' }), refused);
  await show(form(FIELDS + button('Next'))); // what was left to submit is gone
  await answerOf(other, 'scan_form');
  assert.deepEqual(await other.fill.agreed!.describe(other.fill), { button: 'Next' });
});

test('only submit books on a last step that has nothing but its button', async () => {
  for (const name of ['Confirm and book', 'Purchase', 'Pay CHF 20', 'Complete']) {
    await show(form(FIELDS + button('Continue')));
    const run = startRun();
    await answerOf(run, 'scan_form');
    await show(`<p>Two nights</p>${form(button(name))}`);
    await answerOf(run, 'scan_form');
    assert.deepEqual(await answerOf(run, 'click', { target: name }), refused, name);
    await answerOf(run, 'submit');
    assert.equal(await notes(), `${name} sent`);
  }
});

test('only submit presses what ends fields that are in no form, also below a discount code', async () => {
  const promo = `<p><input aria-label="Promo code">${button('Apply')}</p>`;
  for (const target of ['Confirm', 'Save']) {
    await show(FIELDS + promo + button(target));
    const run = startRun();
    await answerOf(run, 'scan_form');
    await answerOf(run, 'fill_field', { label: 'Name', value: 'Ada' });
    assert.deepEqual(await answerOf(run, 'click', { target }), refused, target);
    assert.deepEqual([await answerOf(run, 'submit'), await notes()], [{ ok: true }, target]);
  }
});

test('only submit invites others, though nothing was filled in or scanned', async () => {
  scannedForms.clear();
  await show(`<dialog open>${button('Add a note')} ${button('Send without a note')}</dialog>`);
  const run = startRun();
  assert.deepEqual(await answerOf(run, 'click', { target: 'Send without a note' }), refused);
  assert.deepEqual([await answerOf(run, 'submit'), await notes()], [{ ok: true }, 'Send without a note']);
});

test('submit presses no offer in the header of a last step', async () => {
  const run = startRun();
  await show(form(FIELDS + button('Continue')));
  await answerOf(run, 'scan_form');
  await show(`<header>${button('Donate')}</header><p>Ada</p>${button('Confirm registration')}`);
  await answerOf(run, 'scan_form');
  assert.deepEqual(await answerOf(run, 'submit'), { ok: false, error: UNCLEAR });
});

test('only submit sends money, on a last step without fields or beside a card outside of any form', async () => {
  const run = startRun();
  await show(form(FIELDS + button('Continue')));
  await answerOf(run, 'scan_form');
  for (const target of ['Send', 'Send money', 'Send $50', 'Transfer', 'Confirm transfer', 'Überweisen']) {
    await show(`<p>$50 to Bob</p>${button('Cancel')} ${button(target)}`);
    assert.deepEqual(await answerOf(run, 'click', { target }), refused, target);
    await answerOf(run, 'scan_form');
    assert.deepEqual([await answerOf(run, 'submit'), await notes()], [{ ok: true }, target]);
  }
  for (const target of ['Donate $50', 'Start membership', 'Place bid']) {
    await show(`<label>Card number <input></label> <label>Name <input></label> ${button(target)}`);
    await answerOf(run, 'scan_form');
    await answerOf(run, 'fill_field', { label: 'Name', value: 'Ada' });
    assert.deepEqual(await answerOf(run, 'click', { target }), refused, target);
  }
});

test('only submit presses what confirms an application on a last step without fields, in several languages', async () => {
  await show(form(FIELDS + button('Next')));
  const run = startRun();
  await answerOf(run, 'scan_form');
  for (const names of [
    ['Confirm application', 'Finalize your application'],
    ['Bewerbung übermitteln', 'Bewerbung versenden', 'Bewerbung bestätigen', 'Bewerbung abgeben'],
    ['J’envoie ma candidature', 'Valider ma candidature', 'Je dépose ma candidature', 'Valider et envoyer'],
    ['Confirmar candidatura', 'Presentar candidatura', 'Completar solicitud'],
    ['Confirmar inscrição', 'Conferma candidatura', 'Sollicitatie bevestigen', 'Potwierdź zgłoszenie'],
  ]) {
    for (const target of names) {
      await show(button('Confirm') + button(target));
      assert.deepEqual(await answerOf(run, 'click', { target }), refused, target);
      assert.deepEqual(await answerOf(run, 'click', { target: 'Confirm' }), { ok: true }, 'such as that of cookies');
    }
  }
});

test('only submit leads on from a page that shows the answers, whatever its button says', async () => {
  const run = startRun({ Email: 'ada@example.com', Phone: '+49 170 5550132', 'Phone Country': '+49' });
  await show(form(FIELDS + button('Next')));
  await answerOf(run, 'scan_form');
  const user = '<header>ada@example.com</header>';
  for (const target of ['Apply now', 'Jetzt bewerben', 'Envoyer']) {
    await show(`${user}${search}<p>Phone: 0170 / 555 01 32</p>${button(target)}`);
    assert.deepEqual(await answerOf(run, 'click', { target }), refused, target);
    await answerOf(run, 'scan_form');
    assert.deepEqual(await answerOf(run, 'submit'), { ok: true });
    assert.equal(await notes(), target);
    await show(`${user}${search}<p>Call us: +49 30 5550199</p>${button(target)}`); // the next job
    assert.deepEqual(await answerOf(run, 'click', { target }), { ok: true }, target);
  }
});

test('only submit presses what sends a form, whatever it is', async (t) => {
  const press = `note('pressed')`;
  for (const control of [
    `<a href="javascript:${press}">Submit application</a>`,
    `<span role="menuitem" onclick="${press}">Submit application</span>`,
    `<div onclick="${press}">Submit application</div>`,
    `<div style="cursor: pointer" id="it"><b>Submit application</b></div><script>it.onclick = () => ${press}</script>`,
    `<button onclick="${press}">Submit application for Nuclear Engineer</button>`,
    `<button onclick="${press}">Apply to Clearwater</button>`,
    `<a href="javascript:${press}">Submit</a>`,
    `<form>${FIELDS} <a href="#" onclick="${press}">Apply now</a></form>`,
    `<div onclick="${press}">Send</div>`,
    `<button onclick="${press}">Complete</button>`,
    `<form>${FIELDS} <button type="button" onclick="${press}">Get my quote</button></form>`,
  ]) {
    await show(`${FIELDS} ${control}`);
    const run = startRun();
    await answerOf(run, 'scan_form');
    const target = />([^<]+)<\/(?:a|span|div|b|button)>/.exec(control)![1]!;
    assert.deepEqual(await answerOf(run, 'click', { target }), refused, control);
    assert.deepEqual(await answerOf(run, 'submit'), { ok: true }, control);
    await t.waitFor(async () => assert.equal(await notes(), 'pressed', control)); // such an address runs a little later
  }
});

test('links around a form that was scanned can be clicked, whatever they are for', async () => {
  const link = (name: string, rest: string) => `<a ${rest}>${name}</a>`;
  await show(`${link('Submit a listing', 'href="/#listing"')} ${link('Apply now', `href="#" onclick="note('led')"`)}
    ${form(FIELDS + button('Sign up'))} ${link('Send feedback', `href="#" onclick="note('asked')"`)}`);
  const run = startRun();
  await answerOf(run, 'scan_form');
  for (const target of ['Submit a listing', 'Apply now', 'Send feedback']) {
    assert.deepEqual(await answerOf(run, 'click', { target }), { ok: true }, target);
  }
  await answerOf(run, 'submit');
  assert.equal(await notes(), 'led asked Sign up sent');
});

test('a form that the browser does not send, since an answer is missing, is not reported as sent', async () => {
  await show(form(`<label>Email <input type="email" required></label> ${button('Submit')}`));
  const error = 'not sent: the page wants another answer for ["Email"]';
  assert.deepEqual(await answerOf(startRun(), 'submit'), { ok: false, error });
  assert.equal(await notes(), 'Submit');

  await show(form(FIELDS + button('Submit', 'disabled')));
  const off = 'not sent: the page keeps the button off until it has other answers';
  assert.deepEqual(await answerOf(startRun(), 'submit'), { ok: false, error: off });
});

test('what the page asks is reported, as nobody answers while it is hidden', async () => {
  await show(`<button onclick="note(confirm('Really submit, Maria?'))">Submit</button>`, 'localhost');
  const run = startRun({ 'First Name': 'Maria' });
  const dialogs = [{ type: 'confirm', message: 'Really submit, __PII_FIRST_NAME__?' }];
  for (const [name, params] of [
    ['click', { target: 'Submit' }],
    ['press_key', { key: 'Enter' }], // the click has left the focus there
    ['submit', {}],
  ] as const) {
    const { about_dialogs, ...answer } = (await answerOf(run, name, params)) as Record<string, unknown>;
    assert.deepEqual(answer, { ok: true, dialogs }, name);
    assert.match(String(about_dialogs), /^Only the user can answer/);
  }
  assert.equal(await notes(), 'false false false');
});

test('the ids of a scan mean nothing on another site, where the engine gives them anew', async () => {
  await show(form(FIELDS));
  const run = startRun({ City: 'Lisbon' });
  const { fields } = (await answerOf(run, 'scan_form')) as { fields: { id: string; label: string }[] };
  const { id } = fields.find(({ label }) => label === 'City')!;
  const answer = { id, attribute: 'City' };
  assert.deepEqual(await answerOf(startRun({ City: 'Lisbon' }), 'fill_field', answer), { ok: true, field: 'City' });

  await show(form(`<label>Employer <input></label> ${FIELDS}`), 'localhost');
  const { url } = tab.bridge;
  tab.bridge.url = () => Promise.reject(new Error('The page does not answer.'));
  await assert.rejects(answerOf(run, 'fill_field', answer), /does not answer/); // nor can it be read
  tab.bridge.url = url;
  const error = 'the page has changed since the scan — re-scan the form';
  assert.deepEqual(await answerOf(run, 'submit'), { ok: false, error });
  for (const later of [run, startRun({ City: 'Lisbon' })]) {
    assert.deepEqual(await answerOf(later, 'fill_field', answer), { ok: false, field: id, error });
  }
  assert.equal(await tab.bridge.evaluate('[...document.querySelectorAll("input")].map((it) => it.value).join("")'), '');
});

test('a form gets the files of the run and no others, and is left alone while it reads them', async () => {
  const resumePath = join(folder, 'Resume.pdf');
  writeFileSync(resumePath, 'a resume');
  await show(`<p>Importing your resume saves time.</p>
    <label>Resume <input type="file" id="cv" onchange="out.textContent = 'Uploading…';
      setTimeout(() => { out.textContent = 'Parsing your résumé. Autofilling key fields'; }, 700);
      setTimeout(() => { out.textContent = 'Thank you for uploading your resume'; note('read'); }, 1500);
      setTimeout(() => note('waited in vain'), 10_000)"></label> <p id="out"></p>
    <label>Photo <input type="file" id="photo"></label> ${FIELDS}`);
  const run = startRun({ resumePath });
  const { fields } = (await answerOf(run, 'scan_form')) as { fields: { id: string; label: string }[] };
  assert.deepEqual(await answerOf(run, 'upload_files'), {
    uploaded: [{ field: 'Resume', kind: 'resume' }],
    skipped: [{ field: 'Photo', reason: 'no matching profile file' }],
  });
  assert.equal(await notes(), 'read');
  const idOf = (label: string) => fields.find((it) => it.label === label)!.id;
  for (const answer of [
    { id: idOf('Photo'), value: '/etc/hostname' },
    { id: idOf('Name'), attribute: 'resumePath' },
  ]) {
    const { error } = (await answerOf(run, 'fill_field', answer)) as { error: string };
    assert.equal(error, 'files go by upload_files');
  }
});

test('a file goes to an input that only what stands around it names', async () => {
  const [resumePath, coverLetterPath] = ['Resume.pdf', 'Letter.pdf'].map((it) => join(folder, it)) as [string, string];
  for (const path of [resumePath, coverLetterPath]) writeFileSync(path, 'a file');
  const input = '<input type="file" hidden>';
  const drop = `<div><p>Drop a file here (max. 5 MB) or</p><button type="button">Select files</button>${input}</div>`;
  const shadow = (content: string) => `<div><template shadowrootmode="open">${content}</template></div>`;
  const cases = [
    { content: `<div><h3>Resume/CV</h3>${drop}</div><div><h3>Cover letter</h3>${drop}</div>`, files: 'Resume Letter' },
    { content: `<h3>Resume</h3>${drop}<h3>Photo</h3>${drop}<h3>Cover letter</h3>${drop}`, files: 'Resume - Letter' },
    {
      content: `<b id="cv">Resume</b><label><input type="file" id="x1" aria-labelledby="cv">Upload a file</label>`,
      files: 'Resume',
    },
    { content: `${input}<button type="button">Upload your resume</button>`, files: 'Resume' },
    { content: `<p>Your resume has come.</p><label>Portfolio ${input}</label>`, files: '-' },
    ...[
      ['Lebenslauf', 'Datei auswählen', 'Anschreiben'],
      ['Currículum', 'Seleccionar archivo', 'Carta de presentación'],
      ['CV', 'Choisir un fichier', 'Lettre de motivation'],
      ['Życiorys', 'Wybierz plik', 'List motywacyjny'],
    ].map(([resume, choose, letter]) => ({
      content: `<b>${resume}</b><label>${choose}${input}</label> <b>${letter}</b><label>${choose}${input}</label>`,
      files: 'Resume Letter',
    })),
    { content: `<h3>Resume</h3>${shadow(drop)}<h3>Photo</h3>${shadow(drop)}`, files: 'Resume -' },
    { content: shadow(`Resume ${input}`), files: 'Resume' },
    {
      content: `</form><form id="application-form"><input id="first_name"><label>Lebenslauf ${input}</label>`,
      files: 'Resume',
    },
    { content: `<iframe srcdoc="<label>Cover letter <input type=file></label>"></iframe>`, files: 'Letter' },
  ];
  for (const { content, files } of cases) {
    await show(form(FIELDS + content + button('Apply')));
    await answerOf(startRun({ resumePath, coverLetterPath }), 'upload_files');
    const read = `(function filesIn(root) {
      return [...root.querySelectorAll('*')].flatMap((it) => {
        const inner = it.shadowRoot ?? it.contentDocument;
        return inner ? filesIn(inner) : it.type === 'file' ? (it.files[0]?.name ?? '-') : [];
      });
    })(document).join(' ')`;
    assert.equal(String(await tab.bridge.evaluate(read)).replaceAll('.pdf', ''), files, content);
  }
  await show(FIELDS);
  const { advice } = (await answerOf(startRun({ resumePath }), 'upload_files')) as { advice: string };
  assert.match(advice, /^No empty field for a file was found/);
});

test('a file that the user lends to a page does not go to the one that has taken its place', async () => {
  const content = '<label>Resume <input type="file" id="cv"></label>';
  await show(content);
  const { fill } = startRun();
  const index = await fill.index();
  await index.ensure();
  const file = join(folder, 'Lent.pdf');
  writeFileSync(file, 'a resume');
  const upload = (lendFile: () => Promise<string>) =>
    uploadProfileFiles({ ...fill, lendFile }, index, [{ refId: '', label: 'Resume', css: '#cv' }], fill.signal);
  assert.deepEqual((await upload(async () => file)).uploaded, [{ field: 'Resume', kind: 'resume' }]);
  const late = await upload(async () => {
    await show(content, 'localhost');
    return file;
  });
  assert.deepEqual(late, { uploaded: [], skipped: [{ field: 'Resume', reason: 'another page is shown now' }] });
});
