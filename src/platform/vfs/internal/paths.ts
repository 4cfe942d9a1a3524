import { EntryError } from '../../registry/index.ts';

const MAX_PATH_BYTES = 4_096;
const MAX_SEGMENTS = 64;
const MAX_SEGMENT_BYTES = 255;
const MOUNT_NAME = /^[a-z][a-z0-9-]{0,63}$/;
// biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what it looks for
const REFUSED_TEXT = /[\\%\u0000-\u001f\u007f]|:\/\//;

/** The segments of a path, each in Unicode's composed form. Repeated and trailing slashes count for nothing. */
export function pathParts(path: string): string[] {
  if (!isAbsolutePath(path)) throw new EntryError('invalid_args', 'Use an absolute virtual path.');
  const segments = path
    .split('/')
    .filter((segment) => segment !== '')
    .map((segment) => segment.normalize('NFC'));
  if (!fitsPath(segments.length, Buffer.byteLength(joinPath(segments))) || !segments.every(isSegment)) {
    throw new EntryError('invalid_args', 'Invalid virtual path.');
  }
  return segments;
}

export function joinPath(segments: readonly string[]): string {
  return `/${segments.join('/')}`;
}

export function fitsPath(segments: number, bytes: number): boolean {
  return segments <= MAX_SEGMENTS && bytes <= MAX_PATH_BYTES;
}

export function mountPath(path: string): string {
  const [name = '', ...below] = pathParts(path);
  if (below.length > 0 || !MOUNT_NAME.test(name)) {
    throw new EntryError('invalid_args', 'Use a top-level mount such as /references.');
  }
  return `/${name}`;
}

/** The mount that a path lies in, which names the connection that access to the path is given for. */
export function mountForPath(path: string): string {
  const [name] = pathParts(path);
  if (name === undefined) throw new EntryError('invalid_args', 'Use a path within a mount.');
  return mountPath(`/${name}`);
}

function isAbsolutePath(path: unknown): boolean {
  return (
    typeof path === 'string' &&
    path.length <= MAX_PATH_BYTES &&
    path.startsWith('/') &&
    !REFUSED_TEXT.test(path) &&
    path.isWellFormed() &&
    Buffer.byteLength(path) <= MAX_PATH_BYTES
  );
}

function isSegment(segment: string): boolean {
  return segment !== '.' && segment !== '..' && Buffer.byteLength(segment) <= MAX_SEGMENT_BYTES;
}
