// What a box looks like and which keys answer it, be it above the whole window or above one view.
{
  // A key or a click that was meant for what lay there before must not answer a box nobody has read.
  const UNREAD_MS = 400;
  const SIGNS = { info: 'i', question: '?', warning: '!', error: '!' };

  /** `answer` gets the index of the pressed button and what the fields hold, by their names. */
  globalThis.boxPanel = (id, box, answer) => {
    const { kind, title, message, detail, fields = [], buttons, defaultId, cancelId } = box;
    const inputs = fields.map(({ name, type, label, value = '' }) =>
      make('input', { name, type, value, className: 'field', ariaLabel: label || message }),
    );
    const texts = inputs.filter(({ type }) => type !== 'checkbox');
    for (const input of texts) input.setSelectionRange(0, input.value.length); // the first key replaces it
    const entryOf = (input) => [input.name, input.type === 'checkbox' ? input.checked : input.value];
    const choose = (index, { timeStamp }) => {
      if (timeStamp - panel.since >= UNREAD_MS) answer(index, Object.fromEntries(inputs.map(entryOf)));
    };
    const text = make('div', { className: 'text', id: `${id}-text` }, make('p', {}, message));
    if (detail) text.append(make('p', { className: 'detail' }, detail));
    const labels = inputs.map((input, index) => make('label', { className: 'labelled' }, fields[index].label, input));
    const choices = buttons.map((label, index) =>
      make(
        'button',
        {
          type: 'button',
          className: index === defaultId ? 'choice primary' : 'choice',
          onclick: (event) => choose(index, event),
        },
        label,
      ),
    );
    // A long choice, such as one of several accounts, reads better as a list.
    const isList = buttons.length > 3 || buttons.join('').length > 48;
    const frame = make(
      'div',
      { className: 'box', role: 'alertdialog', ariaModal: 'true', tabIndex: -1 },
      make('span', { className: `sign ${kind}`, ariaHidden: 'true' }, SIGNS[kind]),
      make('h2', { id: `${id}-title` }, title),
      text,
      ...labels,
      make('div', { className: isList ? 'choices list' : 'choices' }, ...choices),
    );
    frame.setAttribute('aria-labelledby', `${id}-title`);
    frame.setAttribute('aria-describedby', `${id}-text`);
    const backdrop = make('div', { className: 'backdrop' }, frame);
    backdrop.onmousedown = (event) => {
      if (event.target === backdrop) event.preventDefault(); // the focus stays in the box
    };
    backdrop.onkeydown = (event) => {
      const { key, target, shiftKey } = event;
      if (key === 'Escape') choose(cancelId, event);
      else if (key === 'Enter' && target.localName !== 'button') choose(defaultId, event);
      else if (key === 'Enter' && event.repeat) event.preventDefault();
      else if (key === 'Tab') floating.move([...inputs, ...choices], shiftKey ? -1 : 1);
      else if (texts.includes(target)) return;
      else if (key === 'ArrowLeft' || key === 'ArrowUp') floating.move(choices, -1);
      else if (key === 'ArrowRight' || key === 'ArrowDown') floating.move(choices, 1);
      else if (key === 'PageUp') text.scrollBy(0, -text.clientHeight);
      else if (key === 'PageDown') text.scrollBy(0, text.clientHeight);
      else return;
      if (key !== 'Enter') event.preventDefault();
    };
    const panel = {
      element: backdrop,
      since: 0,
      /** Where the keyboard begins. */
      first: texts[0] ?? choices[defaultId],
      appear(parent) {
        panel.since = performance.now();
        parent.append(backdrop);
      },
    };
    return panel;
  };
}
