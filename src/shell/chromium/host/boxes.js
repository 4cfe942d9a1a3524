// Message boxes above all views. One is seen at a time; the others wait their turn.
{
  // A key or a click that was meant for what lay there before must not answer a box nobody has read.
  const UNREAD_MS = 400;
  const SIGNS = { info: 'i', question: '?', warning: '!', error: '!' };

  const open = new Map(); // by id, in the order in which they were asked
  let shown = null;
  let fileInput = null; // referenced, or the dialog's answer may find it collected

  Object.assign(host, {
    openBox(id, box) {
      open.set(id, { ...box, panel: panelOf(id, box) });
      showNext();
    },
    closeBox(id) {
      open.delete(id);
      showNext();
    },

    chosenFiles: [],
    /** Opens the system's file dialog; gives the number of chosen files. */
    chooseFiles(multiple, accept) {
      fileInput = make('input', { type: 'file', multiple, accept });
      return new Promise((resolve) => {
        fileInput.onchange = () => {
          host.chosenFiles = [...fileInput.files];
          resolve(host.chosenFiles.length);
        };
        fileInput.oncancel = () => resolve(0);
        fileInput.click();
      });
    },
  });

  function showNext() {
    // Main serves nobody until a blocking box is answered, so it goes first.
    const next = [...open.values()].find((box) => box.blocking) ?? open.values().next().value ?? null;
    if (next === shown) return;
    host.closeMenu();
    shown?.panel.remove();
    shown = next;
    floating.hasBox = shown !== null;
    if (!shown) return floating.leave();
    shown.since = performance.now();
    floating.layer.append(shown.panel);
    floating.enter(shown.panel.querySelector('.primary'));
  }

  function panelOf(id, { kind, title, message, detail, buttons, defaultId, cancelId }) {
    const answer = (index, { timeStamp }) => {
      if (timeStamp - shown.since < UNREAD_MS) return;
      host.closeBox(id);
      host.report('boxAnswered', id, index);
    };
    const text = make('div', { className: 'text', id: `${id}-text` }, make('p', {}, message));
    if (detail) text.append(make('p', { className: 'detail' }, detail));
    const choices = buttons.map((label, index) =>
      make(
        'button',
        {
          type: 'button',
          className: index === defaultId ? 'choice primary' : 'choice',
          onclick: (event) => answer(index, event),
        },
        label,
      ),
    );
    // A long choice, such as one of several accounts, reads better as a list.
    const isList = buttons.length > 3 || buttons.join('').length > 48;
    const box = make(
      'div',
      { className: 'box', role: 'alertdialog', ariaModal: 'true', tabIndex: -1 },
      make('span', { className: `sign ${kind}`, ariaHidden: 'true' }, SIGNS[kind]),
      make('h2', { id: `${id}-title` }, title),
      text,
      make('div', { className: isList ? 'choices list' : 'choices' }, ...choices),
    );
    box.setAttribute('aria-labelledby', `${id}-title`);
    box.setAttribute('aria-describedby', `${id}-text`);
    const backdrop = make('div', { className: 'backdrop' }, box);
    backdrop.onmousedown = (event) => {
      if (event.target === backdrop) event.preventDefault(); // the focus stays in the box
    };
    backdrop.onkeydown = (event) => {
      if (event.key === 'Escape') answer(cancelId, event);
      else if (event.key === 'Enter' && event.target.localName !== 'button') answer(defaultId, event);
      else if (event.key === 'Enter' && event.repeat) event.preventDefault();
      else if (event.key === 'Tab') floating.move(choices, event.shiftKey ? -1 : 1);
      else if (event.key === 'ArrowLeft' || event.key === 'ArrowUp') floating.move(choices, -1);
      else if (event.key === 'ArrowRight' || event.key === 'ArrowDown') floating.move(choices, 1);
      else if (event.key === 'PageUp') text.scrollBy(0, -text.clientHeight);
      else if (event.key === 'PageDown') text.scrollBy(0, text.clientHeight);
      else return;
      if (event.key !== 'Enter') event.preventDefault();
    };
    return backdrop;
  }
}
