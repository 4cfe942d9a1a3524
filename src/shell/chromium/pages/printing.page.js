// Runs in every frame of every page before the page. Printing holds the page until the engine's print window is closed,
// and that window lies over the whole program, so main is asked first. The only question for which a page can wait is a
// dialog: this one main answers itself.
{
  const { print, confirm, addEventListener, setTimeout, navigator } = globalThis;
  const { userActivation } = navigator;
  const isUsed = Object.getOwnPropertyDescriptor(UserActivation.prototype, 'isActive').get.bind(userActivation);
  const { execCommand } = Document.prototype;
  const { apply: call } = Reflect;
  const lowerCase = Function.prototype.call.bind(String.prototype.toLowerCase);
  const printIfAllowed = (question = isUsed() ? QUESTION_OF_USER : QUESTION) => {
    if (confirm(question)) print();
  };

  // Nothing here may be taken from what the page can replace since, or the page would get the engine's own `print`.
  globalThis.print = new Proxy(print, { __proto__: null, apply: () => printIfAllowed() });
  Document.prototype.execCommand = new Proxy(execCommand, {
    __proto__: null,
    apply(_, self, values) {
      if (values.length > 0) values[0] = `${values[0]}`; // an object could have another text for the engine
      return lowerCase(`${values[0]}`) === 'print' ? printIfAllowed() : call(execCommand, self, values);
    },
  });

  // Last in line, so that a page with a shortcut of its own has said so.
  addEventListener('keydown', () => addEventListener('keydown', printByKey, { once: true }), true);

  function printByKey({ isTrusted, defaultPrevented, key, ctrlKey, metaKey, altKey, shiftKey }) {
    const isShortcut = key === 'p' && ctrlKey !== metaKey && !altKey && !shiftKey;
    if (isTrusted && !defaultPrevented && isShortcut) setTimeout(printIfAllowed, 0, QUESTION_OF_USER);
  }
}
