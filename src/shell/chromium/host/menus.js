// The application menu, a bar over the views that a key opens, and context menus.
{
  let current = null; // { id, panel }

  Object.assign(host, {
    /** A context menu at a point of the window. */
    openMenu(id, items, { x, y }) {
      const panel = panelOf(items);
      // The panel has no size until it is in the document, so it is shown first and placed
      // afterwards. In a window 1000 wide, a menu of 200 asked for at 950 lands at 800; one wider
      // than the window starts at 0.
      show(id, panel);
      const { width, height } = panel.getBoundingClientRect();
      panel.style.left = `${Math.max(0, Math.min(x, innerWidth - width))}px`;
      panel.style.top = `${Math.max(0, Math.min(y, innerHeight - height))}px`;
    },
    openMenuBar(id, menus) {
      const bar = make('div', { className: 'menu-bar', role: 'menubar' });
      for (const { label, submenu } of menus) {
        const button = make('button', { className: 'menu-title', role: 'menuitem', ariaHasPopup: 'menu' }, label);
        button.onclick = button.onmouseenter = () => unfold(bar, button, submenu);
        bar.append(button);
      }
      // The bar has to have its parent before a menu unfolds, since `unfold` looks there for the
      // previous one.
      show(id, bar);
      unfold(bar, bar.firstElementChild, menus[0].submenu);
    },
    closeMenu: () => close(null),
  });

  // An earlier menu is reported closed before the new one appears. Under an open box the new menu
  // is not shown, but main still hears that it closed without a choice.
  function show(id, panel) {
    close(null);
    if (floating.hasBox) return host.report('menuClosed', id, null);
    const backdrop = make('div', { className: 'menu-backdrop' }, panel);
    backdrop.onmousedown = (event) => {
      event.preventDefault(); // the focus stays in the menu
      if (event.target === backdrop) close(null);
    };
    backdrop.onkeydown = steer;
    floating.layer.append(backdrop);
    current = { id, backdrop };
    floating.enter(panel);
  }

  function close(choice) {
    if (!current) return;
    const { id, backdrop } = current;
    // Cleared first, so that closing again does nothing and a shown menu is reported closed once.
    current = null;
    backdrop.remove();
    floating.leave();
    host.report('menuClosed', id, choice);
  }

  function panelOf(items) {
    const panel = make('div', { className: 'menu', role: 'menu', tabIndex: -1 });
    for (const { path, label, keys, separator, disabled, submenu } of items) {
      if (separator) {
        panel.append(make('hr', {}));
      } else if (submenu) {
        const group = make('div', { role: 'group', ariaLabel: label }, make('span', { ariaHidden: 'true' }, label));
        // A submenu does not fold out: its entries are moved in below its label, so the arrow keys
        // walk through them in one list with the rest.
        group.append(...panelOf(submenu).childNodes);
        panel.append(group);
      } else {
        const item = make('button', { className: 'menu-item', role: 'menuitem', disabled }, make('span', {}, label));
        if (keys) item.append(make('kbd', {}, keys));
        item.onclick = () => close(path);
        // Pointer and keyboard share one focus, so the arrow keys go on from the item under the
        // pointer.
        item.onmouseenter = () => item.focus();
        panel.append(item);
      }
    }
    return panel;
  }

  function unfold(bar, button, submenu) {
    for (const other of bar.children) other.ariaExpanded = String(other === button);
    bar.parentElement.querySelector('.menu')?.remove();
    const panel = panelOf(submenu);
    panel.ariaLabel = button.textContent;
    panel.style.left = `${Math.min(button.offsetLeft, innerWidth - 240)}px`;
    panel.style.top = `${bar.offsetHeight}px`;
    bar.after(panel);
    // Without an enabled item the title takes the focus, so the keys still reach `steer`.
    floating.focus(panel.querySelector('button:enabled') ?? button);
  }

  function steer(event) {
    // `this` is the backdrop on which the handler was set. A context menu has no titles, so the
    // left and right arrows do nothing there.
    const items = [...this.querySelectorAll('.menu-item:enabled')];
    const tops = [...this.querySelectorAll('.menu-title')];
    // With three titles, right from the last gives 3 % 3 = 0, the first; left from the first gives
    // at(-1), the last.
    const top = tops.findIndex((it) => it.ariaExpanded === 'true');
    if (event.key === 'ArrowDown') floating.move(items, 1);
    else if (event.key === 'ArrowUp') floating.move(items, -1);
    else if (event.key === 'Home') items.at(0)?.focus();
    else if (event.key === 'End') items.at(-1)?.focus();
    else if (event.key === 'ArrowRight' && tops.length) tops[(top + 1) % tops.length].click();
    else if (event.key === 'ArrowLeft' && tops.length) tops.at(top - 1).click();
    else if (event.key === 'Enter' || event.key === ' ')
      return; // the focused item is a button
    else if (event.key.length === 1) focusByLetter(items, event.key);
    else if (['Escape', 'Tab', 'F10', 'Alt'].includes(event.key)) close(null);
    // This also keeps the key from the window's own listener, which would report a shortcut to
    // main.
    event.preventDefault();
  }

  function focusByLetter(items, letter) {
    // The search starts behind the focused item and comes round to it last. With Copy, Cut and
    // Paste, pressing "c" on Copy goes to Cut, and once more back to Copy.
    const after = items.indexOf(document.activeElement) + 1;
    const inTurn = [...items.slice(after), ...items.slice(0, after)];
    inTurn.find((item) => item.textContent.toLowerCase().startsWith(letter.toLowerCase()))?.focus();
  }
}
