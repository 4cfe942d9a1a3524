// @ts-nocheck: runs in pages, which have what the type checker does not know here
// Each function runs in a page with nothing of the program beside it.

/** The engine's own record, not what the site says. */
export function readFileNameNode(css) {
  return document.querySelector(css)?.files?.[0]?.name ?? '';
}

/** Whether an input holds a file of this name. Many pages take it out again and show its name instead. */
export function showsFileNode({ css = 'input[type="file"]', name }) {
  const inputs = [...document.querySelectorAll(css)];
  const isHeld = inputs.some(({ files }) => [...(files ?? [])].some((file) => file.name === name));
  // biome-ignore lint/performance/useDomNodeTextContent: only this leaves out what is hidden
  return isHeld || document.body.innerText.includes(name);
}

/** Those that hold no file yet: another call must not add a second one. */
export function findEmptyFileInputsNode() {
  const labels = [...document.querySelectorAll('label[for]')];
  return [...document.querySelectorAll('input[type="file"]')]
    .filter(({ files }) => !files?.length)
    .map((input) => {
      const label = input.closest('label')?.textContent.trim() || labels.find((it) => it.htmlFor === input.id);
      return {
        id: input.id,
        name: input.name,
        ariaLabel: input.getAttribute('aria-label') ?? '',
        label: (label?.textContent ?? label ?? '').trim(),
      };
    });
}
