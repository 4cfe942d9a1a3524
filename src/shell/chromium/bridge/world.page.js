// Runs in every frame of every page before the page, in a world of its own: it shares the document with the page but no
// variable and no built-in. It holds the page's end of the road to main, and reports the title and context menus.
{
  let node = null; // known to this world and to the bridge only
  let title = null; // as main knows it

  const end = new PageEnd({
    carry: (text) => globalThis.tellShell(text),
    deliver: (text) => node?.dispatchEvent(new CustomEvent('down', { detail: text })),
    disconnected() {
      node?.dispatchEvent(new CustomEvent('down', { detail: '["disconnected"]' }));
      if (title !== null) tellTitle();
    },
  });
  globalThis.connect = (connection) => end.connect(connection);
  globalThis.receive = (connection, text, credit) => end.receive(connection, text, credit);

  // The bridge calls out with a node of its own before any script of the page could listen.
  const meet = (event) => {
    event.stopImmediatePropagation();
    node = event.relatedTarget.shadowRoot;
    node.addEventListener('up', ({ detail }) => end.send(detail));
  };
  // In the capture phase, where no script of the page comes first and could keep the event from here.
  navigation.addEventListener('navigate', IS_CUT_OFF ? stay : askToLeave, true);
  if (window === top) {
    if (HAS_BRIDGE) addEventListener('shell-bridge', meet, { once: true, capture: true });
    addEventListener('DOMContentLoaded', watchTitle);
  }

  // Of a page that is cut off, the engine refuses most requests itself, and an error would take the page's place.
  function stay(event) {
    if (!event.destination.sameDocument) event.preventDefault();
  }

  // Main can hold a document that is requested. From any other, such as about:blank, it could only send the page back,
  // which would lose its state. So a page of the program asks before it goes there. A site stays where it is when it
  // wants what only another program knows, such as a phone number: the engine would show an error in its place.
  function askToLeave(event) {
    const { url, sameDocument } = event.destination;
    const known = node ? /^https?:/ : /^(https?|about|blob|data|file|filesystem|chrome):/;
    const isHeld = sameDocument || known.test(url) || event.downloadRequest !== null;
    if (isHeld || !event.isTrusted || !event.cancelable || !globalThis.tellShell) return;
    event.preventDefault();
    if (node) globalThis.tellShell(JSON.stringify({ leaveFor: url }));
    // Of a site's own wishes, which may come without end, main need not hear.
    else if (navigator.userActivation.isActive) globalThis.tellShell(JSON.stringify({ outside: url }));
  }

  /** As much as a browser shows. */
  const currentTitle = () => document.title.slice(0, 4096);

  function watchTitle() {
    const observer = new MutationObserver(look);
    look();

    function look() {
      if (currentTitle() !== title) tellTitle();
      // The page may have replaced its head or all that it holds.
      observer.disconnect();
      const { documentElement, head } = document;
      for (const parent of [document, documentElement]) if (parent) observer.observe(parent, { childList: true });
      if (head) observer.observe(head, { childList: true, subtree: true, characterData: true });
    }
  }

  function tellTitle() {
    title = currentTitle();
    end.send(JSON.stringify(['title', title]));
  }

  // The engine spends the user's touch on a link that opens beside the page before main could ask for it.
  const reportClick = ({ isTrusted, button, ctrlKey, metaKey, shiftKey }) => {
    const isBeside = isTrusted && (button === 1 || ctrlKey || metaKey || shiftKey);
    if (isBeside) globalThis.tellShell?.(JSON.stringify({ isClickedBeside: true }));
  };
  for (const type of ['click', 'auxclick']) addEventListener(type, reportClick, true);

  // Last in line, so that a page with a menu of its own has said so.
  addEventListener('contextmenu', () => addEventListener('contextmenu', reportMenu, { once: true }), true);

  function reportMenu(event) {
    if (!event.isTrusted || event.defaultPrevented) return;
    event.preventDefault();
    const path = event.composedPath();
    const field = path.find((it) => it.isContentEditable || /^(input|textarea)$/.test(it.localName));
    const isEditable = Boolean(field) && !field.readOnly && !field.disabled;
    const can = (command) =>
      isEditable && document.contentType === 'text/html' && document.queryCommandEnabled(command);
    const isSecret = field?.type === 'password'; // not to be copied
    const selected = field?.value?.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0);
    const selectionText = isSecret ? '' : selected || String(getSelection());
    const menu = {
      x: event.clientX,
      y: event.clientY,
      screen: window !== top && { x: event.screenX, y: event.screenY }, // a frame does not know its place in the page
      linkUrl: String(path.find((it) => it.localName === 'a' && it.href)?.href ?? ''),
      selectionText,
      edits: {
        undo: can('undo'),
        redo: can('redo'),
        cut: isEditable && selectionText !== '',
        copy: selectionText !== '',
        paste: isEditable,
        selectAll: (field?.value ?? field?.textContent) !== '',
      },
    };
    globalThis.tellShell?.(JSON.stringify({ menu }));
  }
}
