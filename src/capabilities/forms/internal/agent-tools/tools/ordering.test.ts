/*
 * Drives the agent's click, press_key, fill_field and submit calls against small HTML pages, and
 * pins which presses are refused until submit makes them. A typical test shows a page, starts a
 * run, scans, fills in a field, expects a click to be refused, and then lets submit press the
 * button. The answer of a call tells what the model hears, while the page's own notes tell what
 * was really pressed, so many tests compare both. scannedForms outlasts a single run, so tests
 * about pages that nothing has scanned clear it first.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { answerOf } from '../testing-calls.ts';
import {
  boxes,
  button,
  byKey,
  FIELDS,
  form,
  KEY_PRESSED,
  notes,
  refused,
  scannedForms,
  search,
  show,
  startRun,
  tab,
  writer,
} from './testing-sending.ts';

const newsletter = form(`<label>Email <input></label> ${button('Subscribe')}`);
const post = (name: string) => form(button(name));
// The two kinds of page differ in what does the work: a form with nothing but its button, or a
// link that runs a script. Both have a newsletter with a real field beside the order, so looking
// for the form with a field would lead submit to the wrong button.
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
      // The scan further down is made for each target. Without this, a later refusal could come
      // from the scan of the page before, and not from what the button itself says.
      scannedForms.clear();
      await show(content(target));
      const run = startRun();
      assert.deepEqual(await answerOf(run, 'click', { target }), refused, target);
      await answerOf(run, 'scan_form'); // so that it has to find the button by itself
      assert.deepEqual(await answerOf(run, 'submit'), { ok: true }, target);
      // The button of a form leaves its name and then "sent" once the form goes off, as in "Payer
      // sent". The link sends no form and leaves its bare name. Cutting the ending lets both be
      // compared with the target.
      assert.equal((await notes()).replace(/ sent$/, ''), target);
    }
  });
}

// The other side of the rule: names that merely mention paying or ordering pass. "Pay" alone is
// clicked, where "Pay now" is refused above, and a "Buy now" link is clicked here, where it leads
// to an address and runs no script. Each click has a run of its own, so that no earlier answer
// bears on it.
test('the steps that only lead to an order ask for nothing', async () => {
  const link = (name: string, rest = '') => `<a href="#checkout" ${rest}>${name}</a>`;
  const steps = ['Add to cart', 'Proceed to checkout', 'Continue to payment', 'Orders', 'Bestellungen', 'Pay'];
  scannedForms.clear();
  const methods = ['Pay by card', 'Payer par carte', 'Pagar con tarjeta', 'How do I pay now?'];
  await show([...steps, ...methods].map((it) => post(it)).join('') + link('Buy now') + link('Pagar', 'role="button"'));
  for (const target of [...steps, ...methods, 'Buy now', 'Pagar']) {
    assert.deepEqual(await answerOf(startRun(), 'click', { target }), { ok: true }, target);
  }
  // The field stands in no form, so the browser sends nothing on Enter, and the key is let through
  // although a button that orders is beside it.
  await show(`<label>Quantity <input></label> ${button('Buy now')}`);
  await tab.bridge.evaluate(`document.querySelector('input').focus()`);
  assert.deepEqual(await answerOf(startRun(), 'press_key', { key: 'Enter' }), { ok: true });
});

/**
 * What submit answers when it will not choose between an order and something else that could be
 * meant. The tests compare it word for word, so a new wording in the tool has to be repeated here.
 */
const UNCLEAR =
  'This page can also place an order. Click the button that is meant, then call submit if that is refused.';
const buy = button('Buy now');
const stars = '<label>Stars <select><option>4</option><option>5</option></select></label>';
const line = '<label>Line <input></label>';
/**
 * Empties the field, as a chat does once its line has gone. The page then no longer shows what was
 * written, and submit must still not take the order for the next step.
 */
const sendLine = `document.querySelector('input').value = ''`;
// The field called Line is treated in three ways: without `after` it is left alone, with `after`
// it is filled in, and if `after` holds a script, that runs once the field is filled. `target` is
// the button that the click names in the end, which is "Buy now" unless a case says otherwise.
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
  // The order of the calls matters. The first submit would have to choose by itself and declines;
  // the refused click then names a button, and the second submit presses that one. As the page's
  // notes hold one name at the end, they also prove that the first submit pressed nothing.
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

// `entered` is the answer to the Enter key, `submitted` the answer to the submit after a refusal,
// and `pressed` what the page has noted at the end. Position counts: with the line below "Buy now"
// the key goes through at once, with the line above it the key has to wait for submit.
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
    // Takes the name of the first field out of the HTML, which is the text between the first label
    // tag and the blank before the next tag. So the plain case fills in "Line" and the chat "Line
    // for your message", without a further property in the table.
    await answerOf(run, 'fill_field', { label: /<label>([^<]+) </.exec(content)![1], value: '10115' });
    assert.deepEqual(await answerOf(run, 'press_key', { key: 'Enter' }), entered);
    // A key that was let through is already pressed, so submit has nothing left to do. After a
    // refusal submit presses it, except where "Check" shares the form with the order: there it
    // asks for a click and the page notes nothing. In the form without a button, the browser
    // itself sends the form on Enter, hence "entered sent".
    if (!entered.ok) assert.deepEqual(await answerOf(run, 'submit'), submitted ?? KEY_PRESSED);
    assert.equal(await notes(), pressed);
  });
}

// Both pages have the same fields and the same gift card, and differ in one name. "Continue" is
// plainly the way on, so submit presses it; "Get started" is not plain enough beside something
// that can be bought, so nothing is pressed and the notes stay empty.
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

// What was written stands outside the newsletter's form, so "Subscribe" would send something that
// the user has not touched. Submit reports that it found nothing, and does not fall back on the
// one form that the page has.
test('submit presses no newsletter for what was written outside of any form', async () => {
  await show(
    `<label>Name <input></label>${button('Get started')}${form(`<input type="email">${button('Subscribe')}`)}`,
  );
  const run = startRun();
  await answerOf(run, 'scan_form');
  await answerOf(run, 'fill_field', { label: 'Name', value: 'Avery' });
  assert.deepEqual(await answerOf(run, 'submit'), { ok: false, error: 'no submit/next control found' });
});

// "Buy now" comes first on the page, so taking the first button would place an order. The text was
// written in the second form, and the note shows that its button was the one pressed.
test('submit sends what was written, and not the order beside it', async () => {
  await show(button('Buy now') + form(`<textarea aria-label="Review"></textarea>${button('Publish')}`));
  const run = startRun();
  await answerOf(run, 'scan_form');
  await answerOf(run, 'fill_field', { label: 'Review', value: 'Bright.' });
  await answerOf(run, 'submit');
  assert.equal(await notes(), 'Publish sent');
});

// One run goes from a step with fields to a last step that has just a hidden input. The first
// click there comes before that page is scanned, so the refusal has to rest on the scan of the
// step before. The filter of the search box stays clickable in between, as it does not send the
// application.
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

  // Nothing clears scannedForms here, and still a new run may click "Apply now" on the same site:
  // this page opens another application and does not finish the one that was scanned.
  await show(search + form(button('Apply now'))); // the next job
  for (const target of ['Apply filter', 'Apply now']) {
    assert.deepEqual(await answerOf(startRun(), 'click', { target }), { ok: true });
  }
  // The same last step under another host can be clicked, so what was scanned on one site has no
  // effect on another.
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
    // The first page has selects and no Name field, so it needs an answer of its own, and "2" is
    // among the options of "Guests".
    const first = target === 'Reserve' ? { label: 'Guests', value: '2' } : { label: 'Name', value: 'Ada' };
    await answerOf(run, 'fill_field', first);
    assert.deepEqual(await answerOf(run, 'click', { target }), refused, target);
    await answerOf(run, 'submit');
    assert.equal((await notes()).replace(' sent', ''), target);
  }
});

test('only submit confirms a booking whose fields a script has taken away', async () => {
  // This goes into an onclick attribute in double quotes, so the script itself may contain single
  // quotes only. What is inside a template is not part of the page until the script copies it, so
  // the first scan cannot meet "Confirm" yet.
  const review = `document.body.innerHTML = document.querySelector('template').innerHTML`;
  await show(`<main>${FIELDS}<button onclick="${review}">Continue</button></main>
    <template><p>Ada, Monday</p>${button('Back')}${button('Confirm')}</template>`);
  const run = startRun();
  await answerOf(run, 'scan_form');
  await answerOf(run, 'fill_field', { label: 'Name', value: 'Ada' });
  // Leading on to the review is allowed as a click, because the page shows another button for the
  // booking afterwards. The address stays the same all the while, so the change of step has to be
  // seen from the content.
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
  // What the user is asked to agree to is the Enter key and not a button, since the message has no
  // button of its own.
  assert.deepEqual(await run.fill.agreed!.describe(run.fill), { button: 'Enter key' });
  // Stands for a user who clicks elsewhere between the question and the answer. If submit pressed
  // Enter wherever the focus is, it would press "Delete chat"; the note "entered" shows that the
  // key went to the message.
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
  // Drops what was described for the user, as happens when they say no. The click after it is
  // still refused, so the model cannot get the same button pressed by another way. Once a submit
  // has gone through, the button can be clicked again.
  run.fill.agreed!.forget();
  assert.deepEqual(await answerOf(run, 'click', { target: 'Continue' }), refused);
  assert.deepEqual(await answerOf(run, 'submit'), { ok: true });
  assert.deepEqual(await answerOf(run, 'click', { target: 'Continue' }), { ok: true });

  // The same with no scan at all: describing the button for the user is enough for a later click
  // on it to be refused.
  scannedForms.clear();
  await show(form(FIELDS + button('Continue')), 'localhost');
  const other = startRun();
  await other.fill.agreed!.describe(other.fill);
  other.fill.agreed!.forget();
  assert.deepEqual(await answerOf(other, 'click', { target: 'Continue' }), refused);
  await show(form(FIELDS + button('Next'))); // what was left to submit is gone
  await answerOf(other, 'scan_form');
  // On a new page the run has to look for the button again. If it kept the old one, the user would
  // be asked about "Continue", which is no longer there.
  assert.deepEqual(await other.fill.agreed!.describe(other.fill), { button: 'Next' });
});

test('only submit books on a last step that has nothing but its button', async () => {
  for (const name of ['Confirm and book', 'Purchase', 'Pay CHF 20', 'Complete']) {
    // The step with fields has to be scanned first by the same run. The page after it has no field
    // that could show that it belongs to a form being filled in.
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
  // The code has an "Apply" button of its own between the fields and the last button. Neither the
  // click nor submit may take that for the end of the fields.
  const promo = `<p><input aria-label="Promo code">${button('Apply')}</p>`;
  for (const target of ['Confirm', 'Save']) {
    await show(FIELDS + promo + button(target));
    const run = startRun();
    await answerOf(run, 'scan_form');
    await answerOf(run, 'fill_field', { label: 'Name', value: 'Ada' });
    assert.deepEqual(await answerOf(run, 'click', { target }), refused, target);
    // The two calls in the list run one after the other, so the notes are read when submit has
    // finished.
    assert.deepEqual([await answerOf(run, 'submit'), await notes()], [{ ok: true }, target]);
  }
});

// The dialog has neither a form nor a field, so with scannedForms cleared just the words on the
// button can tell that it sends something to others.
test('only submit invites others, though nothing was filled in or scanned', async () => {
  scannedForms.clear();
  await show(`<dialog open>${button('Add a note')} ${button('Send without a note')}</dialog>`);
  const run = startRun();
  assert.deepEqual(await answerOf(run, 'click', { target: 'Send without a note' }), refused);
  assert.deepEqual([await answerOf(run, 'submit'), await notes()], [{ ok: true }, 'Send without a note']);
});

// "Confirm registration" alone would do as a last step. The donation beside it, even in the
// header, makes submit ask which button is meant.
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
  // The run has scanned a form, and these pages have no fields, so a short name such as "Send" is
  // enough for a refusal here. "Cancel" stands first, so submit cannot simply take the first
  // button either.
  for (const target of ['Send', 'Send money', 'Send $50', 'Transfer', 'Confirm transfer', 'Überweisen']) {
    await show(`<p>$50 to Bob</p>${button('Cancel')} ${button(target)}`);
    assert.deepEqual(await answerOf(run, 'click', { target }), refused, target);
    await answerOf(run, 'scan_form');
    assert.deepEqual([await answerOf(run, 'submit'), await notes()], [{ ok: true }, target]);
  }
  // Here the fields stand in no form and one of them asks for a card. Filling in the name is
  // enough for the refusal; the card number is left empty.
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
      // None of these pages is scanned, so the refusal rests on the button's words and the step
      // scanned before. The bare "Confirm" beside it has to stay clickable, or the model could not
      // close a notice that covers the page.
      await show(button('Confirm') + button(target));
      assert.deepEqual(await answerOf(run, 'click', { target }), refused, target);
      assert.deepEqual(await answerOf(run, 'click', { target: 'Confirm' }), { ok: true }, 'such as that of cookies');
    }
  }
});

test('only submit leads on from a page that shows the answers, whatever its button says', async () => {
  // The page writes the phone number with a 0 in place of the country code +49 and with other
  // spaces, so it has to be recognised as the same number in another form. The address in the
  // header shows who is signed in and does not count as an answer: it is also on the page of the
  // next job, where the click passes.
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
  // Most of these are no submit buttons of a form: links with a script as their address, a menu
  // item, plain boxes with a handler, buttons outside of any form. One gets its handler from a
  // script, which reaches the element through its id, so no attribute gives it away but its
  // cursor.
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
    // Reads the name off the control, as the text right before the first closing tag of a listed
    // kind. Labels are not in that list, so the fields inside some of the forms are passed over.
    const target = />([^<]+)<\/(?:a|span|div|b|button)>/.exec(control)![1]!;
    assert.deepEqual(await answerOf(run, 'click', { target }), refused, control);
    assert.deepEqual(await answerOf(run, 'submit'), { ok: true }, control);
    await t.waitFor(async () => assert.equal(await notes(), 'pressed', control)); // such an address runs a little later
  }
});

test('links around a form that was scanned can be clicked, whatever they are for', async () => {
  const link = (name: string, rest: string) => `<a ${rest}>${name}</a>`;
  // The links carry names that would be refused as the button of a form, but stand outside the one
  // that was scanned. The first merely goes to an address and notes nothing, so the notes begin
  // with "led".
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
  // The button was pressed, but the browser held the form back for the empty required field, so
  // "sent" is missing from the note. That is what submit has to tell apart from a success.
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
    // The explanation is split off and matched by its beginning, while the rest is compared
    // exactly. The message must come with a placeholder, since the page has put the user's first
    // name into its question.
    const { about_dialogs, ...answer } = (await answerOf(run, name, params)) as Record<string, unknown>;
    assert.deepEqual(answer, { ok: true, dialogs }, name);
    assert.match(String(about_dialogs), /^Only the user can answer/);
  }
  // The page notes what confirm returned. Three times false means that each of the three calls did
  // reach the button, and that the hidden page's question was cancelled.
  assert.equal(await notes(), 'false false false');
});

test('the ids of a scan mean nothing on another site, where the engine gives them anew', async () => {
  await show(form(FIELDS));
  const run = startRun({ City: 'Lisbon' });
  const { fields } = (await answerOf(run, 'scan_form')) as { fields: { id: string; label: string }[] };
  const { id } = fields.find(({ label }) => label === 'City')!;
  const answer = { id, attribute: 'City' };
  // Another run may use the id as long as the page is the same, so a scan serves more than the run
  // that made it.
  assert.deepEqual(await answerOf(startRun({ City: 'Lisbon' }), 'fill_field', answer), { ok: true, field: 'City' });

  // The added field comes first, so an id that is merely counted anew would now point at a
  // different field, and the city could be written into the wrong one.
  await show(form(`<label>Employer <input></label> ${FIELDS}`), 'localhost');
  const { url } = tab.bridge;
  // Makes the bridge unable to tell the page's address. The call then has to fail, since without
  // the address nobody can say whether the id still belongs to this page. The real method is put
  // back before the next calls.
  tab.bridge.url = () => Promise.reject(new Error('The page does not answer.'));
  await assert.rejects(answerOf(run, 'fill_field', answer), /does not answer/); // nor can it be read
  tab.bridge.url = url;
  const error = 'the page has changed since the scan — re-scan the form';
  assert.deepEqual(await answerOf(run, 'submit'), { ok: false, error });
  for (const later of [run, startRun({ City: 'Lisbon' })]) {
    assert.deepEqual(await answerOf(later, 'fill_field', answer), { ok: false, field: id, error });
  }
  // Joins the values of all inputs, so a city written into any of them would show.
  assert.equal(await tab.bridge.evaluate('[...document.querySelectorAll("input")].map((it) => it.value).join("")'), '');
});
