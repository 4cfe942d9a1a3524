import { attributeSelector } from './css-text.ts';
import type { FieldRole } from './form-adapter.ts';
import { type Control, clean } from './page-controls/control.ts';
import type { PageDocument, PageElement } from './page-document.ts';

const ROLES: Record<string, FieldRole> = { file: 'file', checkbox: 'checkbox', radio: 'radio' };

/** The role of a control that the vendor's definition does not know. */
export function roleForRenderedControl(element: PageElement): FieldRole {
  if (element.localName === 'textarea') return 'textarea';
  if (element.localName === 'select') return 'select';
  return ROLES[element.getAttribute('type')?.toLowerCase() ?? ''] ?? 'text';
}

/** What a person reads beside it. */
export function labelOf(dom: PageDocument, element: PageElement): string {
  const label = element.id ? dom.querySelector(`label${attributeSelector('for', element.id)}`) : null;
  const texts = [label?.textContent, element.closest('label')?.textContent, element.getAttribute('aria-label')];
  return texts.map((text) => clean(text)).find(Boolean) ?? '';
}

/** Gives the number by which the engine knows an element, as a member for a target. */
export function backendIds(controls: readonly Control[]): (element: PageElement) => { backendId?: number } {
  const known = new Map(controls.map(({ element, backendId }) => [element, backendId]));
  return (element) => {
    const backendId = known.get(element);
    return backendId === undefined ? {} : { backendId };
  };
}

/** For an element that has neither a name nor an id. */
export function placeSelector(element: PageElement): string {
  const parent = element.parentElement;
  if (!parent) return element.localName;
  return `${placeSelector(parent)} > :nth-child(${[...parent.children].indexOf(element) + 1})`;
}
