/** Asked wherever a page that holds something unsaved would go: to another address, or with its tab. */
export const LEAVE_QUESTION = {
  title: 'Leave this page?',
  message: 'Changes that you made may not be saved.',
  buttons: ['Stay', 'Leave'],
};
