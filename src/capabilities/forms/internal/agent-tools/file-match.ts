import { COVER_LETTER, RESUME } from '../form-adapters/widgets/index.ts';

export interface FileMatch {
  kind: 'resume' | 'cover_letter';
  /** Its path. */
  value: string;
}

/** Gives the path of a file of the user, if there is one that an input with this `accept` takes. */
export type LendFile = (kind: FileMatch['kind'], accept: string) => Promise<string | undefined>;

interface FileInputNames {
  label?: string;
  css?: string;
}

/** What of the profile belongs into a file input. */
export function matchHiddenFileInput(
  input: FileInputNames,
  { resumePath, coverLetterPath }: Readonly<Record<string, unknown>>,
): FileMatch | null {
  const kind = wantedFile(input);
  const value = kind === 'resume' ? resumePath : coverLetterPath;
  return kind && typeof value === 'string' && value !== '' ? { kind, value } : null;
}

/** What a file input asks for. One that looks like both kinds gets nothing. */
export function wantedFile({ label = '', css = '' }: FileInputNames): FileMatch['kind'] | null {
  const [isResume, isCover] = [RESUME, COVER_LETTER].map((kind) => kind.test(label) || kind.test(css));
  if (isResume === isCover) return null;
  return isResume ? 'resume' : 'cover_letter';
}
