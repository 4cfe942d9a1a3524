// What the shell's own boxes and menus share: a layer above all views, and the loan of the window's focus.

function make(name, properties, ...children) {
  const element = Object.assign(document.createElement(name), properties);
  element.append(...children);
  return element;
}

globalThis.floating = {
  layer: document.body.appendChild(make('div', { id: 'floating' })),
  /** Where the focus goes once nothing floats. */
  focusAfter: null,
  hasBox: false,

  enter(element) {
    this.focusAfter ??= document.activeElement;
    element.focus();
  },
  leave() {
    this.focusAfter?.focus();
    this.focusAfter = null;
  },

  /** The next element in the order as read, round at the ends. */
  move(elements, step) {
    const at = Math.max(elements.indexOf(document.activeElement), step < 0 ? 0 : -1);
    elements.at((at + step) % elements.length)?.focus();
  },
};

// The engine's own menu would offer to reload or inspect the window.
addEventListener('contextmenu', (event) => event.preventDefault());
