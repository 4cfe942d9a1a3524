export type ButtonVariant = 'primary' | 'secondary' | 'ghost' | 'danger' | 'danger-outline';
export type ButtonSize = 'md' | 'sm';

export const inputClass = 'field';
export const labelClass = 'label';
export const dialogPanelClass = 'dialog';

/** Joins the names that are there. */
export function classNames(...names: (string | false | null | undefined)[]): string {
  return names.filter(Boolean).join(' ');
}

/** For links and other elements that must look like a button. */
export function buttonClass(variant: ButtonVariant = 'secondary', size: ButtonSize = 'md', extra = ''): string {
  return classNames('button', variant !== 'secondary' && `button-${variant}`, size === 'sm' && 'button-small', extra);
}
