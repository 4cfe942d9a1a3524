// Runs in every frame of every view and in the host page, in a world of its own and before the page. The user types in
// one frame, and only there the guard is open: it lets through what is no shortcut. Everything else that the user
// presses is caught and told to main, which hands it on to where it belongs. The host page gets what is pressed in its
// boxes and menus, which see to shortcuts themselves.
{
  /** A key that main sends has a twin with this code ahead of it. It takes the same way, and only the guard sees it. */
  const TWIN_CODE = 100_001;
  const isHostPage = location.protocol === 'isolated-app:';
  const isMac = navigator.platform.startsWith('Mac');
  const MODIFIER = /^(Control|Meta|Shift|AltGraph)$/;
  const EDITING = /^(Arrow(Left|Right|Up|Down)|Home|End|Backspace|Delete|Insert|Enter)$/;
  const ZOOM = /^[-_=+0]$/; // of the whole window, which is the engine's own doing
  /** Until the page is drawn, the user sees the one before it, but no longer than this. */
  const UNDRAWN_MS = 1_000;
  const PRESSING = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'auxclick', 'dblclick'];
  let isOpen = false;
  let wasAway = false; // the keyboard, in another view
  let isRegaining = false;
  let caught = 0;
  let twin = null; // the last one, until its key comes
  let focusedAt = 0;
  let isSeen = true; // as far as is known
  let isTooEarly = false; // the press that goes on
  let isGivenUp = false; // the same, by its sender
  let isComposing = false; // an accented letter, or a word with the system's input method
  let early = []; // reports from before main listens
  let claims = 0;
  let stuck; // a timer
  let clock = performance.timeOrigin;

  /** Called by main once the binding is there, and again after `document.open`, which takes every listener away. */
  globalThis.connectKeyGuard = (isInSight) => {
    isSeen = isInSight;
    listen();
    for (const report of early ?? []) globalThis.tellKeyboard(report);
    early = null;
  };

  /** Called by main. It stays closed while a caught key is on its way, so that none is overtaken. */
  globalThis.openKeyGuard = (known) => {
    isOpen = known === caught;
    if (window === top && !document.hasFocus()) window.focus(); // the Tab key had left the page, and keys would be lost
    if (wasAway) regainInputMethod();
    wasAway = false;
  };
  globalThis.closeKeyGuard = () => {
    isOpen = false;
    wasAway = true;
  };

  /** Called by main before the release of a click that was given up, so that the page hears of the release alone. */
  globalThis.dropClick = () => {
    isGivenUp = true;
  };

  /**
   * The system's input method serves the field that has last told of a change, in whichever view. A field that was left
   * and found again as it was tells of none, and what the user composes would be lost. So it has another mode for a
   * moment, which only a touch keyboard would show.
   */
  function regainInputMethod() {
    const field = document.activeElement;
    if (isRegaining || !(field?.matches('input, textarea') || field?.isContentEditable)) return;
    const mode = field.getAttribute('inputmode');
    field.inputMode = mode === 'search' ? 'text' : 'search';
    isRegaining = true;
    const restore = () => {
      isRegaining = false;
      if (mode === null) field.removeAttribute('inputmode');
      else field.setAttribute('inputmode', mode);
    };
    requestAnimationFrame(() => setTimeout(restore));
  }

  function tell(report) {
    const text = JSON.stringify(report);
    if (early) early.push(text);
    else globalThis.tellKeyboard(text);
  }

  function receive(event) {
    if (!event.isTrusted) return;
    const { type, key, keyCode } = event;
    if (keyCode === TWIN_CODE) {
      twin = event;
      stop(event);
    } else if (isAnnounced(event)) {
      twin = null;
    } else if (isComposing || event.isComposing || keyCode === 229 || key === 'Dead') {
      // Only the system knows what comes of it, so it cannot be handed on.
      if (type === 'keydown' && !MODIFIER.test(key)) compose(key === 'Dead' || event.isComposing);
      tell({ hasTyped: true });
    } else if (isHostPage ? event.target.closest('#floating, .over-view') : isOpen && !isShortcut(event)) {
      if (type === 'keydown') tell({ hasTyped: true });
    } else if (isZoom(event)) {
      event.stopImmediatePropagation(); // the engine takes it from here, and would not if it were handed on
    } else {
      isOpen = false; // what follows must not overtake it
      caught++;
      stop(event);
      tell({ caught: describe(event), count: caught, at: timeOf(event) });
    }
  }

  /** The user may press the same key between the two, but not at the same time. The engine rounds it, now up, now down. */
  function isAnnounced({ type, key, timeStamp }) {
    return twin?.type === type && twin.key === key && Math.abs(twin.timeStamp - timeStamp) < 0.5;
  }

  function stop(event) {
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  function compose(isGoingOn) {
    if (isGoingOn !== isComposing) tell({ isComposing: isGoingOn });
    isComposing = isGoingOn;
  }

  const isZoom = ({ key, ctrlKey, metaKey }) => (ctrlKey || metaKey) && ZOOM.test(key);

  /** Keys that the program, or else the engine's own window, may take. Those that edit text stay with the page. */
  function isShortcut(event) {
    const { type, key, ctrlKey, metaKey, altKey, shiftKey } = event;
    if (type === 'keyup') return key === 'Alt';
    if (/^(F\d+|Escape|Alt|Browser.*)$/.test(key)) return true;
    if (MODIFIER.test(key) || event.getModifierState('AltGraph')) return false;
    if (ctrlKey || metaKey) {
      return !EDITING.test(key) && !isZoom(event) && !(shiftKey ? /^[zv]$/i : /^[acvxzy]$/i).test(key);
    }
    return altKey && !isMac; // there, Alt types characters and moves by words
  }

  function describe(event) {
    const { type, key, code, keyCode, location, repeat, altKey, ctrlKey, metaKey, shiftKey, timeStamp } = event;
    const isCommand = ctrlKey || metaKey || (altKey && !isMac);
    const isText = key.length === 1 && (!isCommand || event.getModifierState('AltGraph'));
    return {
      ...{ type, key, code, keyCode, location, repeat },
      isShortcut: isShortcut(event),
      isForOtherFrame: timeStamp < focusedAt,
      modifiers: { alt: altKey, control: ctrlKey, meta: metaKey, shift: shiftKey },
      text: isText ? key : key === 'Enter' ? '\r' : undefined,
    };
  }

  /** On the clock that all pages share. The page's own one stands still while the computer sleeps, and drifts. */
  function timeOf({ timeStamp }) {
    const began = performance.now();
    const now = Date.now() - began;
    const isExact = performance.now() - began < 1; // on a busy machine the page may have had to wait in between
    if (isExact && Math.abs(now - clock) > 2) clock = now;
    return clock + timeStamp;
  }

  function listen() {
    addEventListener('keydown', receive, true);
    addEventListener('keyup', receive, true);
    addEventListener('compositionstart', startComposing, true);
    addEventListener('compositionend', endComposing, true);
    addEventListener('pointerdown', reportPress, true);
    addEventListener('pointerup', reportRelease, true);
    addEventListener('pointercancel', reportRelease, true);
    addEventListener('dragstart', watchDrag, true);
    for (const type of ['drag', 'dragenter', 'dragend']) addEventListener(type, () => clearTimeout(stuck), true);
    for (const type of PRESSING) addEventListener(type, dropEarly, true); // after the reports, which main needs all the same
    addEventListener('focusin', reportFocus, true);
    addEventListener('focus', noteFocus, true);
  }

  const startComposing = (event) => event.isTrusted && compose(true);
  const endComposing = () => compose(false); // the engine calls its own event untrusted
  const reportPress = (event) => event.isTrusted && tell({ isPressed: true, at: timeOf(event) });

  const reportRelease = (event) => event.isTrusted && tell({ isReleased: true });

  /** The page hears of a drag at once, unless the engine has not started it. Then it hears of no pointer any more. */
  function watchDrag(event) {
    clearTimeout(stuck);
    if (event.isTrusted) stuck = setTimeout(() => event.defaultPrevented || tell({ isStuck: true }), 1_000);
  }

  /** A click that was meant for the page before must not confirm something here. Where nobody looks, only the program clicks. */
  function dropEarly(event) {
    const isByKey = event.type === 'click' && event.detail === 0;
    if (!event.isTrusted || isByKey) return;
    if (event.type === 'pointerdown') {
      isGivenUp = false;
      isTooEarly =
        isSeen &&
        window === top &&
        performance.now() < UNDRAWN_MS &&
        performance.getEntriesByName('first-paint').length === 0;
    }
    if (isTooEarly || (isGivenUp && event.type === 'click')) stop(event);
  }

  const noteFocus = ({ target }) => {
    if (target === window) focusedAt = performance.now();
  };

  /** A page may move the focus about without end, and main need not hear of it each time. */
  function reportFocus() {
    if (claims === 0) setTimeout(() => (claims = 0), 100);
    if (++claims <= 10) tell({ hasFocus: true });
  }

  listen();
}
