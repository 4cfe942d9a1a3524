/** For whoever takes away the control that the user has just pressed. A web page beside the chat keeps the keyboard. */
export function focusMessageField(): void {
  if (document.hasFocus()) document.querySelector<HTMLElement>('.composer textarea')?.focus();
}
