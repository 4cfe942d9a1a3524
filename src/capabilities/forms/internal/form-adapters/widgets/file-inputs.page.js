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

/**
 * What the receiver asks for, and where no selector finds it, none. Null when it holds a file: another call must not add a
 * second one. `kind` has the words for a resume or a letter, `vague` those that tell nothing.
 */
export function describeFileInputNode({ kind, vague }) {
  if (this.files.length > 0) return null;
  const FIELDS = 'input:not([type=hidden]), select, textarea';
  const KIND = new RegExp(kind, 'iu');
  const VAGUE = new RegExp(`${vague}|[^\\p{L}]`, 'giu');
  const find = (texts) => {
    const telling = texts
      .map((it) => (it ?? '').replace(/\s+/g, ' ').trim())
      .filter((it) => it.replace(VAGUE, '') !== '');
    return telling.find((it) => KIND.test(it)) ?? telling[0];
  };
  const textsIn = (box) => {
    const walker = document.createTreeWalker(box, NodeFilter.SHOW_TEXT);
    const texts = [];
    while (walker.nextNode()) texts.push(walker.currentNode);
    return texts.filter((it) => !it.parentElement?.matches('script, style')).map((it) => it.data);
  };
  const fieldsIn = (box) =>
    [box, ...box.querySelectorAll('*')].flatMap((it) => {
      if (it.shadowRoot) return fieldsIn(it.shadowRoot);
      return it.matches?.(FIELDS) ? [it] : [];
    });

  /** The nearest text that says what the file is, as long as it can belong to no other field. */
  const textAround = (input) => {
    const around = (it) => it.parentNode ?? it.host; // out of a shadow tree
    let box = input;
    while (around(box) !== document.body && fieldsIn(around(box)).length === 1) {
      box = around(box);
      const text = find(textsIn(box));
      if (text) return text;
    }
    let above;
    for (
      let it = box.previousElementSibling;
      it && !above && fieldsIn(it).length === 0;
      it = it.previousElementSibling
    ) {
      above = find(textsIn(it));
    }
    const next = box.nextElementSibling;
    const button = next?.matches('[type=button], [role=button]') ? find(textsIn(next)) : undefined;
    return [above, button].filter(Boolean).join(' / ');
  };

  const selectorOf = (input) => {
    const path = [];
    for (let it = input; it.parentElement; it = it.parentElement) {
      // Not by `children`, which in a form may be the field of that name.
      const siblings = [...it.parentElement.querySelectorAll(':scope > *')];
      path.unshift(`${it === input ? 'input[type="file"]' : ''}:nth-child(${siblings.indexOf(it) + 1})`);
    }
    const selectors = [
      input.id && `#${CSS.escape(input.id)}`,
      input.name && `input[type="file"][name="${CSS.escape(input.name)}"]`,
    ];
    const isOwn = (it) => it && document.querySelector(it) === input;
    return selectors.find(isOwn) ?? [':root', ...path].join(' > ');
  };

  const { id, name, ariaLabel, labels } = this;
  const ids = (this.getAttribute('aria-labelledby') ?? '').split(/\s+/);
  const named = ids.map((it) => this.getRootNode().getElementById(it)?.textContent).join(' ');
  const own = [named, ariaLabel, ...[...labels].map((it) => it.textContent)];
  const label = find(own) ?? [name, id].find((it) => KIND.test(it)) ?? textAround(this);
  return {
    label: label || own.find((it) => it?.trim())?.trim() || name || id || 'file',
    ...(window === top && this.getRootNode() === document && { css: selectorOf(this) }),
  };
}
