const MIME_TYPES = new Map([
  ['.js', 'text/javascript'],
  ['.css', 'text/css'],
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.webp', 'image/webp'],
  ['.woff2', 'font/woff2'],
]);
const MAX_KEY_LENGTH = 512;
const SEGMENTS = /^[A-Za-z0-9_][A-Za-z0-9_.-]*(?:\/[A-Za-z0-9_][A-Za-z0-9_.-]*)*$/;

/** Whether a file of an app may have this name. It is no path: nothing of a package ever lies on the disk. */
export function validAssetKey(key: string): boolean {
  return key.length <= MAX_KEY_LENGTH && SEGMENTS.test(key) && assetMime(key) !== undefined;
}

/** What the extension stands for. */
export function assetMime(key: string): string | undefined {
  return MIME_TYPES.get(key.slice(key.lastIndexOf('.')));
}
