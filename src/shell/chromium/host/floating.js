// What the shell's own boxes and menus share: a layer above all views, which has the keyboard while anything floats.

function make(name, properties, ...children) {
  const element = Object.assign(document.createElement(name), properties);
  element.append(...children);
  return element;
}

globalThis.floating = {
  layer: document.body.appendChild(make('div', { id: 'floating' })),
  hasBox: false,
  focused: null,

  enter(element) {
    floating.focus(element);
    host.report('floats', true);
  },
  leave() {
    host.report('floats', false);
  },

  /** While a view has the keyboard, no event tells which element is to get it here. */
  focus(element) {
    floating.focused = element;
    element.focus();
  },

  /** The next element in the order as read, round at the ends. */
  move(elements, step) {
    const at = Math.max(elements.indexOf(document.activeElement), step < 0 ? 0 : -1);
    elements.at((at + step) % elements.length)?.focus();
  },
};

// A view to which the program turns the keyboard takes the focus away from here.
floating.layer.addEventListener('focusin', ({ target }) => {
  floating.focused = target;
});

// The engine's own menu would offer to reload or inspect the window.
addEventListener('contextmenu', (event) => event.preventDefault());

// The window's own shortcuts would reload or close it, so they stop here. The application menu has its own.
addEventListener('keydown', (event) => {
  const { key, code, ctrlKey, metaKey, altKey, shiftKey } = event;
  const isShortcut = ctrlKey || metaKey || altKey || /^F\d|^Browser/.test(key);
  if (event.defaultPrevented || !isShortcut || /^[acvxz]$/.test(key)) return;
  event.preventDefault();
  const modifiers = { alt: altKey, control: ctrlKey, meta: metaKey, shift: shiftKey };
  if (!floating.hasBox) host.report('shortcut', { type: 'keyDown', key, code, modifiers });
});
