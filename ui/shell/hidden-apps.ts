/** Whether the interface keeps an app out of its lists. The desktop shows every app. */
export function isHiddenApp(_appId: string): boolean {
  return false;
}
