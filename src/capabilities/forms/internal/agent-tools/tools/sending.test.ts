/*
 * Checks which control of a page counts as the one that sends what was written there, and that
 * only the submit tool presses it. A test shows a small page in the shared tab, starts a run,
 * calls tools through answerOf and compares their answers with notes(), the record of what was
 * pressed or sent. Calls to click and press_key that would send get the answer refused, and submit
 * may then press what was refused. What a scan or an upload did counts for later runs on the same
 * page, too. The last tests put files into inputs and check which input gets which file.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { uploadProfileFiles } from '../profile-upload.ts';
import { answerOf } from '../testing-calls.ts';
import {
  boxes,
  button,
  byKey,
  FIELDS,
  folder,
  form,
  KEY_PRESSED,
  notes,
  refused,
  search,
  show,
  startRun,
  tab,
  writer,
} from './testing-sending.ts';

/**
 * Each page holds at least one button that must lose against the right one or be no obstacle to
 * it. An entry needs its own "pressed" only where the default of the loop below would be wrong:
 * the page with a hidden "Submit" contains that word, yet "Next" has to be pressed.
 */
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
// The default is read from the markup: a button whose whole text is "Submit" wins, otherwise
// "Next" is expected. "Submit application" does not match, as the angle brackets must touch the
// word, so such pages name their button themselves.
for (const { name, content, pressed = content.includes('>Submit<') ? 'Submit' : 'Next' } of pages) {
  test(`submit presses the form's own button: ${name}`, async () => {
    await show(content);
    // Nothing was scanned or clicked in this run, so submit has to choose from the page alone.
    assert.deepEqual(await answerOf(startRun(), 'submit'), { ok: true });
    // A press that also submits a form is noted as "Submit sent", one outside a form or by a
    // script as "Submit". Only one ending is cut off, so a second press would still make the
    // comparison fail.
    assert.equal((await notes()).replace(/ sent$/, ''), pressed);
  });
}

// Neither saving nor sharing is a way on. With "Save" and "Next" the latter is pressed, and with
// only "Share" and "Save" nothing is, which the empty string stands for.
test('submit presses no "Save" or "Share" beside the button that leads on, and none for something else', async () => {
  for (const { content, pressed } of [
    { content: FIELDS + button('Save') + button('Next'), pressed: 'Next' },
    { content: FIELDS + button('Upload') + button('Sign up'), pressed: 'Sign up' },
    { content: FIELDS + button('Share') + button('Save'), pressed: '' },
  ]) {
    await show(content);
    const run = startRun();
    await answerOf(run, 'scan_form');
    await answerOf(run, 'fill_field', { label: 'Name', value: 'Ada' });
    // The answer is not compared, since the third page has nothing to press while the other two
    // do. The notes decide in all three cases.
    await answerOf(run, 'submit');
    assert.equal(await notes(), pressed);
  }
});

// Each pair has a button that leads on and one that sends. Both are on the first page, where the
// sender must win; the second page has only the one that leads on, which must then be recognised
// by itself.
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
    // "Terminar sessão" logs out, though its verb also means to finish, and it stands first. A
    // choice by that verb or by position would press it instead of the sender.
    await show(button('Terminar sessão') + FIELDS + button('Info') + button(next) + button(send));
    assert.deepEqual(await answerOf(startRun(), 'submit'), { ok: true }, send);
    assert.equal(await notes(), send);
    await show(FIELDS + button('Info') + button(next));
    assert.deepEqual(await answerOf(startRun(), 'submit'), { ok: true }, next);
    assert.equal(await notes(), next);
  }
});

/**
 * The sender has two names, the text "Submit application" and the label "Apply now", so a guard
 * that compares only one of them could be passed by the other. The notes record the text. "Save"
 * has the type "button" and sends nothing.
 */
const application =
  search + form(FIELDS + button('Save', 'type="button"') + button('Submit application', 'aria-label="Apply now"'));
// Before any scan, a click may press the sender. After the scan the same click is refused, though
// a new run makes it: the first run did the scan, and the second has only taken a snapshot.
test('only submit sends a form that was scanned, also in a later run', async () => {
  await show(application);
  assert.deepEqual(await answerOf(startRun(), 'click', { target: 'Apply now' }), { ok: true });
  assert.equal(await notes(), 'Submit application sent');

  // Showing the page again gives it a fresh state and empty notes, so the press above does not
  // count below.
  await show(application);
  await answerOf(startRun(), 'scan_form');
  const run = startRun();
  const { snapshot } = (await answerOf(run, 'snapshot')) as { snapshot: string };
  // The ref is taken from the snapshot line with the label "Apply now", so that the click by ref
  // below points at the very same button as the clicks by name.
  const [, ref] = /"Apply now" .*ref=(e\d+)/.exec(snapshot)!;
  const names = ['apply now', 'submit application', 'Submit'];
  // The names cover another case of the letters, the visible text instead of the label, and a mere
  // part, "Submit". The last click adds a ref, which must not be a way round the refusal either.
  for (const click of [...names.map((target) => ({ target })), { target: 'Apply now', ref }]) {
    assert.deepEqual(await answerOf(run, 'click', click), refused, JSON.stringify(click));
  }
  await answerOf(run, 'fill_field', { label: 'Name', value: 'Ada' });
  assert.deepEqual(await answerOf(run, 'press_key', { key: 'Enter' }), refused);
  // Space presses whatever has the focus. The focus is set by a script in the page, not by a tool,
  // so the refusal has to come from looking at the focused element at the time of the key.
  await tab.bridge.evaluate(`document.querySelector('[aria-label="Apply now"]').focus()`);
  assert.deepEqual(await answerOf(run, 'press_key', { key: 'Space' }), refused);
  assert.equal(await notes(), '');
  // The guard covers the sender, not the whole page: a button of the form that only saves and the
  // button of the search beside it still work.
  for (const target of ['Save', 'Apply filter'])
    assert.deepEqual(await answerOf(run, 'click', { target }), { ok: true });
  assert.equal(await notes(), 'Save Apply filter sent');
});

/**
 * A mail has no form element around it, so the link between the editor and "Send" must be found
 * without one. "Next day" below begins like a button that leads to a next step, but belongs to a
 * calendar.
 */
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
  // What stands beside the mail must neither be taken for its sender nor hide it. Each page has
  // another button that could be mistaken for it, such as "Send feedback" or "Schedule send".
  test(`only submit sends a mail that was written, beside ${name}`, async () => {
    await show(content);
    const run = startRun();
    await answerOf(run, 'scan_form');
    await answerOf(run, 'fill_field', { label: 'Body', value: 'I agree.' });
    assert.deepEqual(await answerOf(run, 'click', { target: 'Send' }), refused);
    // Shortcuts are refused like the click, so a key cannot do what the button may not.
    for (const key of ['Control+Enter', 'Alt+s']) assert.deepEqual(await answerOf(run, 'press_key', { key }), refused);
    assert.deepEqual(await answerOf(run, 'submit'), { ok: true });
    // The exact match shows that submit pressed "Send" once and that neither the refused click nor
    // the keys left a note.
    assert.equal(await notes(), 'Send');
  });
}

// Here neither scan_form nor fill_field was called. The text that already stands in the message is
// enough for the click and the key to be refused.
test('only submit sends a draft that nothing was scanned for', async () => {
  // The handler makes a note if the key reaches the page, so the empty notes further down prove
  // that the key was held back and not merely answered with a refusal.
  const onkeydown = `if (event.ctrlKey && event.key === 'Enter') note('Send')`;
  await show(`<input aria-label="To" value="anna@example.com">
    <div contenteditable role="textbox" aria-label="Message" onkeydown="${onkeydown}">I am late.</div>${button('Send')}`);
  const run = startRun();
  assert.deepEqual(await answerOf(run, 'click', { target: 'Send' }), refused);
  // This click puts the focus into the editor, where the key would trigger the handler. Without
  // it, empty notes would prove nothing.
  await answerOf(run, 'click', { target: 'Message' });
  assert.deepEqual([await answerOf(run, 'press_key', { key: 'Control+Enter' }), await notes()], [refused, '']);
  assert.equal(((await answerOf(run, 'submit')) as { ok: boolean }).ok, true);
  assert.equal(await notes(), 'Send');
});

// "Save" only opens the question and may be clicked; the answer that invites the guests is what
// sends. "Don't send" contains the word "send" and stands first, so a search for the word alone
// would find the wrong button.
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
    // The elements of the array are awaited from left to right, so the notes are read after the
    // click has been answered. "Save" makes no note of its own here, hence the empty string.
    assert.deepEqual([await answerOf(run, 'click', { target: yes }), await notes()], [refused, '']);
    assert.deepEqual([await answerOf(run, 'submit'), await notes()], [{ ok: true }, yes]);
  }
});

test('only submit sends what is written in a form, though Enter can, too', async () => {
  // The keys differ because a plain Enter in a textarea only starts a new line, while an editor
  // may take it as the order to send.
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

// None of these pages has a button that sends, so only a key can do it. The third differs in that
// the focus is on "Bold" when the key is pressed.
for (const { name, content, field, key = 'Enter' } of [
  { name: 'a chat', content: writer('Type a message') + button('Emoji'), field: 'Type a message' },
  { name: 'a comment', content: form('<input aria-label="Escribe un comentario">'), field: 'Escribe un comentario' },
  { name: 'a mail with another focus', content: writer('Body') + button('Bold'), field: 'Body', key: 'Control+Enter' },
]) {
  test(`only submit sends ${name} by a key, and only while there is something to send`, async () => {
    // The content is followed by byKey, which makes the page note "entered" when the key gets
    // through to it.
    await show(content + byKey);
    const run = startRun();
    await answerOf(run, 'scan_form');
    await answerOf(run, 'fill_field', { label: field, value: 'I agree.' });
    // The focus leaves the editor for a button before the key is pressed. The text in the editor
    // still counts, so the shortcut has to be refused from there as well.
    if (key !== 'Enter') await answerOf(run, 'click', { target: 'Bold' });
    assert.deepEqual(await answerOf(run, 'press_key', { key }), refused);
    // With no button to press, submit presses the key that was refused just before and says so in
    // its answer.
    assert.deepEqual(await answerOf(run, 'submit'), KEY_PRESSED);
    // "Bold " comes from the click in the third case, and " sent" follows where the key also
    // submits a form.
    assert.match(await notes(), /^(Bold )?entered( sent)?$/);

    // The text is still there after submit, so the key is refused anew: one submit does not allow
    // later keys.
    assert.deepEqual(await answerOf(run, 'press_key', { key }), refused);
    // The page itself empties its fields, as a chat does after sending. Inputs are cleared by
    // their value and editors by their text, hence both assignments.
    await tab.bridge.evaluate(
      `for (const it of document.querySelectorAll('input, div')) it.value = it.textContent = ''`,
    );
    // The refused key from above is not pressed now, as there is nothing left to send; for the
    // same reason the key is harmless in the next line and goes through.
    assert.deepEqual(await answerOf(run, 'submit'), { ok: false, error: 'no submit/next control found' });
    assert.deepEqual(await answerOf(run, 'press_key', { key }), { ok: true });
  });
}

test('only submit presses the last icon beside a letter, where none has a name', async () => {
  // The button holds nothing but a picture, so it has no name for a snapshot to show. Its note
  // tells the test which icon was pressed.
  const icon = (name: string) =>
    `<button type="button" onclick="note('${name}')"><svg width="9" height="9"></svg></button>`;
  const text = '<textarea aria-label="Message"></textarea>';
  // The second element is the icon that sends, or null where none does: once the icons stand above
  // the editor, not after it, and once a button labelled "Send" exists, so that the last icon is
  // just another tool.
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
    // Nameless buttons can only be told apart by their refs, so each one found in the snapshot is
    // clicked. The sender's click must have no effect, while all the others go through.
    for (const [, ref] of snapshot.matchAll(/button "" .*?ref=(e\d+)/g)) {
      await answerOf(run, 'click', { target: 'button', ref });
    }
    // The expected notes come from the markup itself, in its order and without the sender. The
    // first page has file, emoji and send, which gives "file emoji" after the clicks and "file
    // emoji send" after submit. Names with a space, such as "Buy now", do not match the pattern.
    const pressed = [...content.matchAll(/note\('(\w+)'\)/g)].map((it) => it[1]).filter((it) => it !== sender);
    assert.equal(await notes(), pressed.join(' '));
    if (sender) await answerOf(run, 'submit');
    if (sender) assert.equal(await notes(), [...pressed, sender].join(' '));
  }
});

// The counterpart to the refusals above: a task, a tag or a line of a document is sent to nobody.
// The last field is called "Message", but aria-expanded says that something it controls is open,
// and Enter is let through.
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
    // Only the beginning is compared, since Enter in the page with a form may submit it as well
    // and add to the note.
    assert.match(await notes(), /^entered/, content);
  }
});

// The scan concerns a sign-up form, and then a search with the same kind of fields takes its place
// in the same document. The scan must not make the search count as a form to be guarded.
test('a search is never taken for the form that was scanned', async () => {
  await show(`<main>${form(FIELDS + button('Sign up'))}</main>`);
  const run = startRun();
  await answerOf(run, 'scan_form');
  const searches = [
    `<div role="search">${form(FIELDS + button('Go'))}</div>`,
    form(`<input name="q"> ${button('Go')}`),
  ];
  for (const content of searches) {
    // JSON.stringify turns the markup into a string literal, so its quotes cannot end the script
    // too early.
    await tab.bridge.evaluate(`document.querySelector('main').innerHTML = ${JSON.stringify(content)}`);
    assert.deepEqual(await answerOf(run, 'click', { target: 'Go' }), { ok: true }, content);
    await tab.bridge.evaluate(`document.querySelector('main input').focus()`);
    assert.deepEqual(await answerOf(run, 'press_key', { key: 'Enter' }), { ok: true }, content);
  }
  // Two searches, each sent once by a click and once by Enter, give four entries. Enter looks like
  // a click because the browser submits a form from a field by clicking its submit button.
  assert.equal(await notes(), 'Go sent Go sent Go sent Go sent');
});

test('a button of a calendar or the like can be pressed, though the form has no clear sender', async () => {
  // "Done" has the type "button", so it submits nothing by itself. Whether it may be clicked
  // depends on what the popup around it holds.
  const popup = (role: string, rest = '') => `<div role="${role}">${rest}${button('Done', 'type="button"')}</div>`;
  const time = popup('dialog', '<input aria-label="Hour"> <input aria-label="Minute">');
  // The popup stands beside loose fields, inside the form and outside it. In each case the filled
  // fields lie outside the popup, so "Done" only closes a helper.
  for (const content of [FIELDS + popup('listbox'), form(FIELDS + time), form(FIELDS) + time]) {
    await show(content);
    const run = startRun();
    await answerOf(run, 'scan_form');
    await answerOf(run, 'fill_field', { label: 'Name', value: 'Ada' });
    assert.deepEqual(await answerOf(run, 'click', { target: 'Done' }), { ok: true }, content);
  }
  // Now the scanned fields are in the dialog itself. "Done" is then the button that ends the form,
  // and the click is refused.
  await show(popup('dialog', FIELDS));
  const run = startRun();
  await answerOf(run, 'scan_form');
  assert.deepEqual(await answerOf(run, 'click', { target: 'Done' }), refused);
});

// Sending later is sending, too, even by a menu item that is no button. After the refusal, submit
// has to press this item and not the plain "Send" that stands on the same page.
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

// Where two buttons both send the form, such as "Accept" and "Decline", neither may be clicked.
// One run goes through all the pages here, so what was refused on one page must not disturb the
// next.
test('only submit presses any of the buttons that send a form, but a way out can be clicked', async () => {
  const run = startRun();
  for (const target of ['Accept', 'Decline']) {
    await show(form(`${FIELDS}<p>${button('Zurück')}<span>${button('Decline')}</span> ${button('Accept')}</p>`));
    await answerOf(run, 'scan_form');
    assert.deepEqual(await answerOf(run, 'click', { target }), refused, target);
    // The way back submits the form as well, as the notes show, but is allowed. It does not make
    // submit forget the refused button: the notes end with the target, also when that is
    // "Decline".
    assert.deepEqual(await answerOf(run, 'click', { target: 'Zurück' }), { ok: true });
    assert.deepEqual(await answerOf(run, 'submit'), { ok: true });
    assert.equal(await notes(), `Zurück sent ${target} sent`);
  }

  await show(form(`<div>${FIELDS}${button('Add another')}</div> ${button('Submit')}`));
  await answerOf(run, 'scan_form');
  assert.deepEqual(await answerOf(run, 'click', { target: 'Add another' }), { ok: true });
});

test('submit presses the very button that was clicked by its ref, of several with one name', async () => {
  // The handler notes whose form was sent and returns false, which keeps the page from being left,
  // so the other forms remain for the second round.
  const comment = (name: string, rest = '') =>
    `<form onsubmit="note('${name}'); return false"><textarea aria-label="To ${name}"></textarea><button ${rest}>Submit</button></form>`;
  await show(['Ann', 'Bob', 'Eve'].map((name) => comment(name)).join(''));
  const run = startRun();
  await answerOf(run, 'scan_form');
  // Texts appear only with interactive_only set to false, and the test needs the ref of the text
  // inside a button as well as that of the button.
  const { snapshot } = (await answerOf(run, 'snapshot', { interactive_only: false })) as { snapshot: string };
  const refs = (role: string) =>
    [...snapshot.matchAll(new RegExp(`${role} "Submit" .*?ref=(e\\d+)`, 'g'))].map((it) => it[1]);
  // Index 1 among the buttons is Bob's and index 2 among the texts is Eve's. A click on the text
  // counts as one on its button, and each submit follows the latest refusal, giving "Bob Eve".
  for (const ref of [refs('button')[1], refs('StaticText')[2]]) {
    assert.deepEqual(await answerOf(run, 'click', { target: 'Submit', ref }), refused);
    assert.deepEqual(await answerOf(run, 'submit'), { ok: true });
  }
  assert.equal(await notes(), 'Bob Eve');
});

// The buttons share one name or begin with the same words. In both cases the name alone fits two
// of them, so the click asks for a ref instead of picking the first.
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
    // The last match is the button of "Blue". Its name is taken from the snapshot as well, because
    // it is "Buy now" on the first page and "Buy now: Blue" on the second.
    const [, name, ref] = [...snapshot.matchAll(/button "(.+?)".*?ref=(e\d+)/g)].at(-1)!;
    assert.deepEqual(await answerOf(run, 'click', { target: name, ref }), refused);
    await answerOf(run, 'submit');
    assert.equal(await notes(), 'Blue');
  }
});

test('submit presses what the user was told, also where the page has made it anew, and nothing else', async () => {
  // The first change does nothing, and the second builds all elements anew with the same names,
  // which must not matter. The other two rename the button, once with new elements and once on the
  // very same element, so neither the element nor its place is enough: the name has to fit, too.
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
    // This is the moment at which the user learns what will be pressed. The page changes only
    // afterwards, so submit has to compare the button again right before the press.
    assert.deepEqual(await run.fill.agreed!.describe(run.fill), { button: 'Send' });
    await tab.bridge.evaluate(change);
    assert.deepEqual(await answerOf(run, 'submit'), answer);
    assert.equal(await notes(), pressed);
  }
});

test('submit presses what a click was kept from once, and only if no field was read or filled since', async () => {
  // The plain buttons make no note of their own. Replacing "sent" in the form's markup makes its
  // handler note the text of the button that submitted it, so "Accept" and "Decline" can be told
  // apart.
  await show(
    form(`${FIELDS}<button>Accept</button><button>Decline</button>`).replace('sent', `'+event.submitter.textContent+'`),
  );
  const run = startRun();
  // One of these calls comes between the refused click and the last submit. The first uses up the
  // remembered button, and the other two make it outdated.
  const later: [string, object][] = [
    ['submit', {}],
    ['scan_form', {}],
    ['fill_field', { label: 'Name', value: 'Ada' }],
  ];
  await answerOf(run, 'scan_form');
  for (const [tool, params] of later) {
    // Setting the title back empties the notes, so each round is compared by itself.
    await tab.bridge.evaluate(`document.title = '-'`);
    assert.deepEqual(await answerOf(run, 'click', { target: 'Decline' }), refused);
    await answerOf(run, tool, params);
    await answerOf(run, 'submit');
    // In the first round submit presses "Decline", which was refused, and then, with nothing
    // remembered, "Accept". After a scan or a filled field "Decline" is forgotten, and only
    // "Accept" is pressed.
    assert.equal(await notes(), tool === 'submit' ? 'Decline Accept' : 'Accept', tool);
  }
});

/**
 * The editor is labelled "Name" like the field in the other pages, because the shared test below
 * fills a field of that name in each of them.
 */
const editor = '<div contenteditable role="textbox" aria-label="Name"><br></div>';
const google = button('Continue with Google', 'type="button"');
// The content is a function of the sender's name, so one layout is tried with several names. The
// rest of each layout is there to mislead, for example a larger form or a button that begins with
// "Continue".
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
      // The click comes after the refused Enter, so a refusal of one way must not open the other.
      assert.deepEqual(await answerOf(run, 'click', { target }), refused, target);
      await answerOf(run, 'scan_form'); // so that it has to find the button by itself
      assert.deepEqual(await answerOf(run, 'submit'), { ok: true }, target);
      assert.equal((await notes()).replace(/ sent$/, ''), target);
    }
  });
}

test('submit leaves the step that was written in once the page shows the next', async () => {
  // Elements with an id can be reached by that name in an inline handler, so "one" and "two" are
  // the two steps. The button makes no note, which leaves only the press of submit in the notes.
  const next = `<button type="button" onclick="one.hidden = true; two.hidden = false">Next</button>`;
  const steps = `<div id="one">${form(FIELDS + next)}</div> <div id="two" hidden>${form(boxes + button('Book'))}</div>`;
  // "Apply" stands outside both steps. It must not be chosen instead of "Book", the button of the
  // step that is visible after "Next".
  await show(steps + button('Apply'));
  const run = startRun();
  await answerOf(run, 'scan_form');
  await answerOf(run, 'fill_field', { label: 'Name', value: 'Ada' });
  // "Next" leads on without sending and may be clicked. The text written in the first step is then
  // hidden, so submit has to turn to the form that is shown.
  for (const [tool, params] of [
    ['click', { target: 'Next' }],
    ['submit', {}],
  ] as const) {
    assert.deepEqual(await answerOf(run, tool, params), { ok: true });
  }
  assert.equal(await notes(), 'Book sent');
});

// A search gives nothing away, so even filled fields do not make Enter or its button count as
// sending. The names test this in several languages.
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
    // The first entry comes from Enter, which the browser turns into a click on the submit button,
    // the other two from the clicks in their order.
    assert.equal(await notes(), `${target} sent 2 guests ${target} sent`);
  }

  // This form has no button that sends it, and "Save" stands outside. The button says by
  // aria-haspopup that it opens a dialog, so it is not taken for the missing sender.
  await show(form(FIELDS + button('Pick a date', 'type="button" aria-haspopup="dialog"')) + button('Save'));
  await answerOf(run, 'scan_form');
  assert.deepEqual(await answerOf(run, 'click', { target: 'Pick a date' }), { ok: true });
});

test('an answer can be clicked whose text is a part of what the sender says', async () => {
  // Such an option has no role and is no button; only its cursor and its handler show that it can
  // be clicked.
  const option = (name: string) => `<p style="cursor: pointer" onclick="note('${name}')">${name}</p>`;
  // The answers are chosen to be found inside the sender's name: "No" and "Now" in "now", "5" in
  // "152". A comparison by parts would refuse them all.
  await show(form(FIELDS + option('No') + option('5') + option('Now') + button('Apply now for 152')));
  const run = startRun();
  await answerOf(run, 'scan_form');
  for (const target of ['No', '5']) assert.deepEqual(await answerOf(run, 'click', { target }), { ok: true }, target);
  const { snapshot } = (await answerOf(run, 'snapshot', { interactive_only: false })) as { snapshot: string };
  const refOf = (text: string) => new RegExp(`StaticText "${text}" .*?ref=(e\\d+)`).exec(snapshot)![1];
  // "Now" gets a ref, since as a name it also fits a part of the sender. The ref settles which of
  // the two is meant, and the next click shows that it does not free the sender itself.
  assert.deepEqual(await answerOf(run, 'click', { target: 'Now', ref: refOf('Now') }), { ok: true });
  const sender = 'Apply now for 152';
  assert.deepEqual(await answerOf(run, 'click', { target: sender, ref: refOf(sender) }), refused);
  assert.equal(await notes(), 'No 5 Now');
});

// The submit button is hidden but still belongs to the form, so Enter in a field could send it
// before the last step has been seen. "Next" being the only visible button does not make the key
// harmless.
test('Enter does not send a form whose last step is still to come', async () => {
  await show(form(FIELDS + button('Next', 'type="button"') + button('Submit', 'hidden')));
  const run = startRun();
  await answerOf(run, 'scan_form');
  await answerOf(run, 'fill_field', { label: 'Name', value: 'Ada' });
  assert.deepEqual(await answerOf(run, 'press_key', { key: 'Enter' }), refused);
  assert.equal(await notes(), '');
});

// The three kinds are a button that submits by default, the same one looking like a switch, and
// one that submits by a script. None of them may pass as a mere choice.
for (const attributes of ['', 'aria-pressed="false"', 'type="button" onclick="this.form.requestSubmit()"']) {
  test(`no answer sends the form, though a <button ${attributes}> of it may look like one`, async () => {
    const answers = ['Accept', 'Decline'].map((it) => `<button ${attributes}>${it}</button>`).join('');
    await show(form(`${FIELDS}<p>I certify that my answers are true.</p>${answers}`));
    const run = startRun();
    const { fields } = (await answerOf(run, 'scan_form')) as { fields: { id: string; label: string }[] };
    // The scan reports the sentence and its buttons as a question with a label, so the tool that
    // answers questions could be led to press one of them.
    const { id } = fields.find(({ label }) => label.startsWith('I certify'))!;
    const { ok } = (await answerOf(run, 'choose', { field_id: id, option: 'Accept' })) as { ok: boolean };
    assert.deepEqual([ok, await notes()], [false, '']);
    // The press by the page itself proves that the button works and that the form can be sent. So
    // the empty notes above are due to the tool holding back, not to a dead button.
    await tab.bridge.evaluate(`document.querySelector('button').click()`);
    assert.equal(await notes(), 'sent', 'the user can press it');
  });
}

// The page has a search and an application form, and the scan covers both. Since the text went
// into the search, Enter is allowed and reaches only the search, as its note shows.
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
  // The scan and the click belong to different runs, and "Sign up" is refused all the same.
  await answerOf(startRun(), 'scan_form');
  assert.deepEqual(await answerOf(startRun(), 'click', { target: 'Sign up' }), refused);

  const resumePath = join(folder, 'CV.pdf');
  writeFileSync(resumePath, 'a resume');
  await show(form(`<label>Resume <input type="file" id="cv"></label> ${button('Apply')}`));
  // No scan is made on this page. The uploaded file alone makes the form one that only submit may
  // send, again also for a later run.
  await answerOf(startRun({ resumePath }), 'upload_files');
  assert.deepEqual(await answerOf(startRun(), 'click', { target: 'Apply' }), refused);
  assert.equal(await notes(), '');
});

test('a form gets the files of the run and no others, and is left alone while it reads them', async () => {
  const resumePath = join(folder, 'Resume.pdf');
  writeFileSync(resumePath, 'a resume');
  // The page plays a site that reads a resume: it shows progress at once and at 700 ms, and is
  // done at 1500 ms. The first paragraph and the final thanks also speak of a resume, but are no
  // sign of work going on. The note after ten seconds would show up if the tool waited too long.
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
  // Exactly "read" means that upload_files came back after the page had finished at 1500 ms and
  // before the note at ten seconds.
  assert.equal(await notes(), 'read');
  const idOf = (label: string) => fields.find((it) => it.label === label)!.id;
  // Neither a path given as a value nor the run's own path given as an attribute may get in
  // through fill_field. The second goes to a text field, where it would reveal the path on the
  // user's disk.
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
  // The input is hidden and has no label or name of its own. What it is for can only be learned
  // from headings, buttons and labels near it.
  const input = '<input type="file" hidden>';
  const drop = `<div><p>Drop a file here (max. 5 MB) or</p><button type="button">Select files</button>${input}</div>`;
  // When the page is parsed, the template becomes an open shadow root, so the input and the
  // heading that names it can lie in different trees.
  const shadow = (content: string) => `<div><template shadowrootmode="open">${content}</template></div>`;
  // The expected string has one word for each file input in the order of the page, and "-" for one
  // left empty. Resume, photo and cover letter give "Resume - Letter". A sentence that merely
  // mentions a resume above a "Portfolio" input gives "-".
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
    // A query does not look into shadow roots or frames, so the function calls itself for each of
    // them and puts their files in the same flat list.
    const read = `(function filesIn(root) {
      return [...root.querySelectorAll('*')].flatMap((it) => {
        const inner = it.shadowRoot ?? it.contentDocument;
        return inner ? filesIn(inner) : it.type === 'file' ? (it.files[0]?.name ?? '-') : [];
      });
    })(document).join(' ')`;
    assert.equal(String(await tab.bridge.evaluate(read)).replaceAll('.pdf', ''), files, content);
  }
  // Without any file input the tool answers with advice that says so.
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
  // The upload is called directly with its own lendFile, so the test decides what happens between
  // the choice of the input and the arrival of the file.
  const upload = (lendFile: () => Promise<string>) =>
    uploadProfileFiles({ ...fill, lendFile }, index, [{ refId: '', label: 'Resume', css: '#cv' }], fill.signal);
  assert.deepEqual((await upload(async () => file)).uploaded, [{ field: 'Resume', kind: 'resume' }]);
  // While the file is being lent, the same markup is shown from another host. The selector "#cv"
  // still finds an input there, so only a check of the page itself can keep the file back.
  const late = await upload(async () => {
    await show(content, 'localhost');
    return file;
  });
  assert.deepEqual(late, { uploaded: [], skipped: [{ field: 'Resume', reason: 'another page is shown now' }] });
});
