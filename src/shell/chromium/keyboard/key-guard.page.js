// Runs in every frame of every view, in a world of its own and before the page. It catches the keys that are not for
// this page, or not for it first: shortcuts, and what the user types while the program has borrowed the focus. In the
// host page, a key that meets a view's element was on its way into that view.
{
  const isMac = navigator.platform.startsWith('Mac');
  const EDITING = /^(Arrow(Left|Right|Up|Down)|Home|End|Backspace|Delete|Insert|Enter)$/;
  let isCatching = false;
  let caught = 0;
  let expected = []; // key events of the program's own input, on their way
  let early = []; // reports from before main listens
  let claims = 0;

  /** Called by main once the binding is there, and again after `document.open`, which takes every listener away. */
  globalThis.connectKeyGuard = () => {
    listen();
    for (const report of early ?? []) globalThis.tellKeyboard(report);
    early = null;
  };

  const tell = (report) => (early ? early.push(report) : globalThis.tellKeyboard(report));

  /** Called by main. The guard goes on catching while main does not know of every caught key. Gives their number. */
  globalThis.setKeyGuard = (catching, known, keys) => {
    isCatching = catching || known !== caught;
    expected = keys;
    return caught;
  };

  function receive(event) {
    if (!event.isTrusted) return;
    const { type, key } = event;
    const own = expected.findIndex((it) => it.type === type && (it.key === undefined || it.key === key));
    if (own >= 0) {
      expected.splice(own, 1);
    } else if (event.isComposing || event.keyCode === 229 || key === 'Dead') {
      tell('{}'); // the system's input method has it
    } else if (isCatching || isShortcut(event) || event.target.localName === 'controlledframe') {
      isCatching = true; // what follows must not overtake it
      caught++;
      event.preventDefault();
      event.stopImmediatePropagation();
      tell(JSON.stringify({ caught: describe(event) }));
    } else if (type === 'keydown') {
      tell('{}');
    }
  }

  /** Keys that the program, or else the engine's own window, may take. Those that edit text stay with the page. */
  function isShortcut(event) {
    const { type, key, ctrlKey, metaKey, altKey, shiftKey } = event;
    if (type === 'keyup') return key === 'Alt';
    if (/^(F\d+|Escape|Alt|Browser.*)$/.test(key)) return true;
    if (/^(Control|Meta|Shift|AltGraph)$/.test(key) || event.getModifierState('AltGraph')) return false;
    if (ctrlKey || metaKey) return !EDITING.test(key) && !(shiftKey ? /^[zv]$/i : /^[acvxzy]$/i).test(key);
    return altKey && !isMac; // there, Alt types characters and moves by words
  }

  function describe(event) {
    const { type, key, code, keyCode, location, repeat, altKey, ctrlKey, metaKey, shiftKey } = event;
    const isCommand = ctrlKey || metaKey || (altKey && !isMac);
    const isText = key.length === 1 && (!isCommand || event.getModifierState('AltGraph'));
    return {
      ...{ type, key, code, keyCode, location, repeat },
      isShortcut: isShortcut(event),
      modifiers: { alt: altKey, control: ctrlKey, meta: metaKey, shift: shiftKey },
      text: isText ? key : key === 'Enter' ? '\r' : undefined,
    };
  }

  /** A page may move the focus about without end, and main need not hear of it each time. */
  function claimFocus() {
    if (claims === 0) setTimeout(() => (claims = 0), 100);
    if (++claims <= 10) tell('{"hasFocus":true}');
  }

  function listen() {
    addEventListener('keydown', receive, true);
    addEventListener('keyup', receive, true);
    addEventListener('focusin', claimFocus, true);
    addEventListener('pointerdown', claimFocus, true);
  }
  listen();
}
