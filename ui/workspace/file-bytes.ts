const IMAGE_STARTS: [type: string, start: number[]][] = [
  ['image/png', [137, 80, 78, 71]],
  ['image/jpeg', [255, 216, 255]],
];

/** The type of an image by its first bytes, whatever the file is called. */
export function sniffImageType(bytes: Uint8Array): string | undefined {
  const known = IMAGE_STARTS.find(([, start]) => start.every((byte, index) => bytes[index] === byte));
  if (known) return known[0];
  const text = new TextDecoder().decode(bytes.subarray(0, 12));
  if (/^GIF8[79]a/.test(text)) return 'image/gif';
  return text.startsWith('RIFF') && text.endsWith('WEBP') ? 'image/webp' : undefined;
}

export function base64ToBytes(text: string): Uint8Array<ArrayBuffer> {
  return Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
}

/** For pieces of a file: each byte becomes an argument of one call. */
export function bytesToBase64(bytes: Uint8Array): string {
  return btoa(String.fromCharCode(...bytes));
}
