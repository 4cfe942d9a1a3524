// @ts-nocheck: runs in a test page
// What a page of the vendor does while somebody fills its form.
const form = document.querySelector('#application-form');
const field = (name) => form.elements.namedItem(name);
const show = (element, isShown) => {
  element.style.display = isShown ? 'block' : 'none';
};

/** Of each place, what finds it. */
const PLACES = {
  'Portland, ME, USA': 'portland, maine',
  'Portland, TX, USA': 'portland, texas',
  'Portland, OR, USA': 'portland, oregon',
};

function suggestPlaces() {
  const input = document.querySelector('#location-input');
  const chosen = document.querySelector('#selected-location');
  const results = document.querySelector('.dropdown-results');
  let timer;
  // A value that a script sets brings no suggestion.
  input.addEventListener('keydown', ({ isTrusted }) => {
    if (!isTrusted) return;
    clearTimeout(timer);
    timer = setTimeout(() => {
      const found = Object.keys(PLACES).filter((it) => input.value && PLACES[it].startsWith(input.value.toLowerCase()));
      results.replaceChildren(...found.slice(0, 2).map(rowOf));
    }, 1_500);
  });
  input.addEventListener('input', () => {
    chosen.value = '';
  });

  function rowOf(text) {
    const row = document.createElement('div');
    row.textContent = text;
    const heard = [];
    for (const type of ['pointerdown', 'mousedown', 'mouseup', 'click']) {
      row.addEventListener(type, () => {
        heard.push(type);
        if (heard.join() !== 'pointerdown,mousedown,mouseup,click') return;
        input.value = text;
        chosen.value = JSON.stringify({ name: text });
        results.replaceChildren();
      });
    }
    return row;
  }
}

/** It takes its time, and then knows better than who has filled the fields. */
function readResumes() {
  const [working, success] = ['working', 'success'].map((it) => document.querySelector(`.resume-upload-${it}`));
  field('resume').addEventListener('change', () => {
    show(working, true);
    setTimeout(() => {
      show(working, false);
      show(success, true);
      field('name').value = 'M. LOPEZ RESUME';
      field('email').value = 'old@example.com';
      field('org').value = 'Former Employer';
    }, 2_000);
  });
}

function showWhatFollows() {
  document.querySelector('.candidate-location').addEventListener('change', ({ target }) => {
    document.querySelector('[id^=countrySurvey]').classList.toggle('hidden', target.value === '');
  });
  document.querySelector('#customPronounsOption').addEventListener('change', ({ target }) => {
    show(document.querySelector('#customPronounsTextField').parentElement, target.checked);
  });
}

/** Leaves what is sent for the test to read, without what the page itself has put into the form. */
function send(how) {
  const templates = /baseTemplate|^accountId$|^timezone$|^resumeStorageId$|captcha/;
  const answers = [...new FormData(form)].filter(([name, value]) => value !== '' && !templates.test(name));
  const texts = answers.map(([name, value]) => [name, value instanceof File ? value.name : value]);
  document.title = how;
  document.body.textContent = JSON.stringify(texts);
}

suggestPlaces();
readResumes();
showWhatFollows();
document.querySelector('#btn-submit').addEventListener('click', () => {
  const missing = [...form.querySelectorAll('[required]')].find(({ name }) => !new FormData(form).get(name));
  if (missing) missing.focus();
  else send('sent');
});
// In a field it could send the form at any time.
addEventListener('keydown', ({ key }) => key === 'Enter' && send('sent by accident'), true);
