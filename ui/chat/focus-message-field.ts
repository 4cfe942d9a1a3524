/** Of the first question that waits in the thread. */
export function focusAnswerField(): void {
  document.querySelector<HTMLElement>('.request-answer input')?.focus();
}

/** For whoever takes away the control that the user has just pressed. A web page beside the chat keeps the keyboard. */
export function focusMessageField(): void {
  if (document.hasFocus()) document.querySelector<HTMLElement>('.composer textarea')?.focus();
}
