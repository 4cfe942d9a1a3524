// biome-ignore-all lint/correctness/noUnusedVariables: main appends the call of one of these functions.
// Reads a page for a website command. It runs in a world of its own, takes its request as data and answers with data.
const TEXT_LIMIT = 4096;
const CANDIDATES = 'h1,h2,h3,p,span,a,li,tr,article,section,button,[role]';
const ATTRIBUTES = ['id', 'class', 'aria-label', 'href', 'title', 'datetime'];

function click({ selector }) {
  return act('click', selector, (target) => {
    const issue = clickIssue(target);
    if (issue) return { state: 'source_changed', issue };
    target.scrollIntoView({ block: 'center', behavior: 'instant' });
    target.click();
    return { state: 'ok' };
  });
}

function wait({ selector }) {
  return act('wait', selector, () => ({ state: 'ok' }));
}

function inspect({ scope, limit }) {
  const title = cut(document.title, 500);
  const changed = { state: 'source_changed', title, elements: [], truncated: false };
  try {
    const [root, ...others] = visibleMatches(scope);
    if (!root || others.length > 0) return changed;
    const elements = [];
    for (const element of [root, ...root.querySelectorAll(CANDIDATES)]) {
      if (!isVisible(element) || element.closest('script,style,noscript,input,textarea')) continue;
      const selector = locatorOf(element);
      if (!selector || selector.length > 512) continue;
      elements.push({
        selector,
        tag: element.tagName.toLowerCase(),
        role: element.getAttribute('role') ?? '',
        text: cut(renderedText(element), 300),
        attributes: attributesOf(element),
      });
      if (elements.length > limit) break;
    }
    return { state: 'ok', title, elements: elements.slice(0, limit), truncated: elements.length > limit };
  } catch {
    return changed;
  }
}

function extract({ recipe, limit }) {
  const answer = { state: 'ok', ready: false, rows: [], truncated: false, next: null, issues: [] };
  const changed = (issue) => ({ ...answer, state: 'source_changed', rows: [], issues: [issue] });
  try {
    if (recipe.login && visibleMatches(recipe.login).length > 0) return { ...answer, state: 'login_required' };
    answer.ready = visibleMatches(recipe.ready).length > 0;
    if (!answer.ready) return answer;

    const rows = visibleMatches(recipe.rows);
    if (rows.length === 0) {
      const isEmpty = recipe.empty && visibleMatches(recipe.empty).length > 0;
      return isEmpty ? { ...answer, state: 'empty' } : changed('rows_missing');
    }
    answer.truncated = rows.length > limit;
    for (const row of rows.slice(0, limit)) {
      const { values, issue } = readRow(row, recipe.fields);
      if (issue) return changed(issue);
      answer.rows.push(values);
    }

    const links = recipe.next ? visibleMatches(recipe.next) : [];
    if (links.length > 1 || links.some((link) => !link.hasAttribute('href'))) return changed('ambiguous_next_link');
    if (links[0]) answer.next = urlOf(links[0].getAttribute('href')).href;
    return answer;
  } catch {
    return changed('invalid_selector_or_link');
  }
}

function act(name, selector, action) {
  try {
    const [target, ...others] = visibleMatches(selector);
    if (!target) return { state: 'pending' };
    if (others.length > 0) return { state: 'source_changed', issue: `ambiguous_${name}` };
    return action(target);
  } catch {
    return { state: 'source_changed', issue: 'invalid_click_or_wait' };
  }
}

/** Why the element must not be clicked, or null. */
function clickIssue(target) {
  const isOff = target.closest(':disabled, [aria-disabled="true"], [inert]') !== null;
  if (!(target instanceof HTMLElement) || isOff) return 'disabled_click';
  // A click on a label goes on to its control.
  const control = target.closest('button, input') ?? target.closest('label')?.control;
  if (control && submits(control)) return 'submit_not_supported';
  const link = target.closest('a[href]');
  if (!link) return null;
  const { origin, username, password } = urlOf(link.getAttribute('href'));
  return origin !== location.origin || username || password ? 'click_left_origin' : null;
}

function submits(control) {
  const type = (control.getAttribute('type') ?? '').toLowerCase();
  if (control.localName === 'input') return type === 'submit' || type === 'image';
  if (control.localName !== 'button') return false;
  const isInForm = control.form || control.closest('form') || control.hasAttribute('form');
  return type === 'submit' || (Boolean(isInForm) && type !== 'button' && type !== 'reset');
}

function readRow(row, fields) {
  const values = {};
  for (const field of fields) {
    const elements = field.selector ? [...row.querySelectorAll(field.selector)] : [row];
    if (elements.length > 1) return { issue: `ambiguous_field:${field.name}` };
    const value = elements[0] ? readField(elements[0], field) : null;
    if (value && value.length > TEXT_LIMIT) return { issue: `field_too_long:${field.name}` };
    if (!value && field.required) return { issue: `missing_field:${field.name}` };
    values[field.name] = value || null;
  }
  return { values };
}

function readField(element, { read, attribute }) {
  if (element.closest('script,style,input,textarea')) return null;
  if (read === 'textContent') return element.textContent.trim();
  if (read === 'text') return renderedText(element);
  const value = element.getAttribute(attribute);
  if (value === null || (attribute !== 'href' && attribute !== 'src')) return value;
  const url = urlOf(value);
  return /^https?:$/.test(url.protocol) ? url.href : null;
}

/** A selector that only this element of the document matches, or null. */
function locatorOf(element) {
  const isLocator = (selector) => {
    const matches = document.querySelectorAll(selector);
    return matches.length === 1 && matches[0] === element;
  };
  const id = element.getAttribute('id');
  if (id && isLocator(`#${CSS.escape(id)}`)) return `#${CSS.escape(id)}`;
  const levels = [];
  for (let at = element; at && levels.length < 16; at = at.parentElement) {
    const { localName } = at;
    const alike = [...(at.parentElement?.children ?? [at])].filter((it) => it.localName === localName);
    levels.unshift(`${CSS.escape(localName)}:nth-of-type(${alike.indexOf(at) + 1})`);
    if (isLocator(levels.join(' > '))) return levels.join(' > ');
  }
  return null;
}

function attributesOf(element) {
  const pairs = ATTRIBUTES.map((name) => [name, cut(element.getAttribute(name) ?? '', 500)]);
  return Object.fromEntries(pairs.filter(([, value]) => value));
}

function visibleMatches(selector) {
  return [...document.querySelectorAll(selector)].filter(isVisible);
}

function isVisible(element) {
  const { visibility, display } = getComputedStyle(element);
  return visibility !== 'hidden' && display !== 'none' && element.getClientRects().length > 0;
}

function renderedText(element) {
  // biome-ignore lint/performance/useDomNodeTextContent: what is hidden does not count; only graphics lack the property
  return (element.innerText ?? element.textContent).trim();
}

/** Never leaves half a character, which would not reach main as it is. */
function cut(text, length) {
  return text.slice(0, length).replace(/[\ud800-\udbff]$/, '');
}

/** Where the browser would go for it: a page may name another base than its own address. */
function urlOf(reference) {
  return new URL(reference, document.baseURI);
}
