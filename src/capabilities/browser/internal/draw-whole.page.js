// @ts-nocheck: runs in pages, which have what the type checker does not know here

/** Many long pages let the engine leave out what lies below the window, with all its text. */
export function drawWhole() {
  const allOf = (root) =>
    [...root.querySelectorAll('*')].flatMap((it) => {
      const inner = it.shadowRoot ?? it.contentDocument;
      return inner ? [it, ...allOf(inner)] : it;
    });
  // All are found first: after each change, the engine would work out the styles anew.
  const undrawn = allOf(document).filter((it) => getComputedStyle(it).contentVisibility === 'auto');
  for (const it of undrawn) it.style.setProperty('content-visibility', 'visible', 'important');
}
