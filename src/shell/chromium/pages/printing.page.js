// Runs in every frame of every page before the page. Printing holds the page until the engine's print window is closed,
// and that window lies over the whole program, so main is asked first. The only question for which a page can wait is a
// dialog: this one main answers itself.
{
  const { print, confirm, addEventListener, setTimeout, navigator } = globalThis;
  const { userActivation } = navigator;
  const isUsed = Object.getOwnPropertyDescriptor(UserActivation.prototype, 'isActive').get.bind(userActivation);
  const { execCommand } = Document.prototype;
  const printIfAllowed = (question = isUsed() ? QUESTION_OF_USER : QUESTION) => {
    if (confirm(question)) print();
  };

  globalThis.print = new Proxy(print, { apply: () => printIfAllowed() });
  Document.prototype.execCommand = new Proxy(execCommand, {
    apply: (_, self, values) =>
      String(values[0]).toLowerCase() === 'print' ? printIfAllowed() : Reflect.apply(execCommand, self, values),
  });

  // Last in line, so that a page with a shortcut of its own has said so.
  addEventListener('keydown', () => addEventListener('keydown', printByKey, { once: true }), true);

  function printByKey({ isTrusted, defaultPrevented, key, ctrlKey, metaKey, altKey, shiftKey }) {
    const isShortcut = key === 'p' && ctrlKey !== metaKey && !altKey && !shiftKey;
    if (isTrusted && !defaultPrevented && isShortcut) setTimeout(printIfAllowed, 0, QUESTION_OF_USER);
  }
}
