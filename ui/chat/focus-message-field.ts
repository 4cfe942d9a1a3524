/** For whoever takes away the control that the user has just pressed. */
export function focusMessageField(): void {
  document.querySelector<HTMLElement>('.composer textarea')?.focus();
}
