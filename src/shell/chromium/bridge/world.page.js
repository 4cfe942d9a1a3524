// Runs in every frame of every page before the page, in a world of its own: it shares the document with the page but no
// variable and no built-in. It carries the messages of the page's bridge to main and back, and reports the title and
// context menus.
{
  /** How much of a page may be under way or being worked on in main, in characters. The rest waits in the page. */
  const WINDOW = 4 * 1024 * 1024;
  /** What a message costs beside its text. It bounds the number of small ones at about 1000. */
  const MESSAGE_COST = 4096;

  const waiting = [];
  let tell = null;
  let documentId = 0;
  let underWay = 0;
  let node = null; // known to this world and to the bridge only

  /** Main calls it once it knows which document this is. */
  globalThis.connect = (id) => {
    tell = globalThis.tellShell;
    documentId = id;
    flush();
  };

  /** Messages of main for the document `id`, and how much of this page's own it has dealt with. */
  globalThis.receive = (id, text, done) => {
    if (id !== documentId) return; // meant for the document before this one
    underWay -= done;
    if (text) node.dispatchEvent(new CustomEvent('down', { detail: text }));
    flush();
  };

  function put(text) {
    waiting.push(text);
    flush();
  }

  function flush() {
    let sent = 0;
    while (tell && underWay < WINDOW && sent < waiting.length) {
      const text = waiting[sent++];
      underWay += text.length + MESSAGE_COST;
      tell(text);
    }
    waiting.splice(0, sent);
  }

  // The bridge calls out with a node of its own before any script of the page could listen.
  const meet = (event) => {
    event.stopImmediatePropagation();
    node = event.relatedTarget;
    node.addEventListener('up', ({ detail }) => put(detail));
  };
  if (window === top) {
    addEventListener('shell-bridge', meet, { once: true, capture: true });
    addEventListener('DOMContentLoaded', watchTitle);
  }

  function watchTitle() {
    let told = null;
    const tellTitle = () => {
      const { title } = document;
      if (title !== told) put(JSON.stringify({ title }));
      told = title;
    };
    tellTitle();
    const changes = { childList: true, subtree: true, characterData: true };
    new MutationObserver(tellTitle).observe(document.head ?? document, changes);
  }

  // Last in line, so that a page with a menu of its own has said so.
  addEventListener('contextmenu', () => addEventListener('contextmenu', reportMenu, { once: true }), true);

  function reportMenu(event) {
    if (!event.isTrusted || event.defaultPrevented) return;
    event.preventDefault();
    const path = event.composedPath();
    const field = path.find((it) => it.isContentEditable || /^(input|textarea)$/.test(it.localName));
    const selected = field?.value?.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0);
    const menu = {
      x: event.clientX,
      y: event.clientY,
      screen: window !== top && { x: event.screenX, y: event.screenY }, // a frame does not know its place in the page
      linkUrl: String(path.find((it) => it.localName === 'a' && it.href)?.href ?? ''),
      selectionText: selected || String(getSelection()),
      isEditable: Boolean(field) && !field.readOnly && !field.disabled,
    };
    globalThis.tellShell?.(JSON.stringify({ menu }));
  }
}
