// @ts-nocheck: runs in pages, which have what the type checker does not know here

/** Many long pages let the engine leave out what lies below the window, with all its text. */
export function drawWhole() {
  const drawIn = (root) => {
    for (const it of root.querySelectorAll('*')) {
      if (getComputedStyle(it).contentVisibility === 'auto') {
        it.style.setProperty('content-visibility', 'visible', 'important');
      }
      const inner = it.shadowRoot ?? it.contentDocument;
      if (inner) drawIn(inner);
    }
  };
  drawIn(document);
}
