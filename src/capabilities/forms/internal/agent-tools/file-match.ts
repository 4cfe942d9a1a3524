export interface FileMatch {
  kind: 'resume' | 'cover_letter';
  /** Its path. */
  value: string;
}

const RESUME_RE = /resume|résumé|\bcv\b|curriculum/;
const COVER_LABEL_RE = /cover\s*letter/;
const COVER_CSS_RE = /cover[-_]?letter/;

/** What of the profile belongs into a file input. One that looks like both kinds gets nothing. */
export function matchHiddenFileInput(
  { label = '', css = '' }: { label?: string; css?: string },
  { resumePath, coverLetterPath }: Readonly<Record<string, unknown>>,
): FileMatch | null {
  const [text, selector] = [label.toLowerCase(), css.toLowerCase()];
  const isResume = RESUME_RE.test(text) || RESUME_RE.test(selector);
  const isCover = COVER_LABEL_RE.test(text) || COVER_CSS_RE.test(selector);
  if (isResume === isCover) return null;
  const value = isResume ? resumePath : coverLetterPath;
  if (typeof value !== 'string' || value === '') return null;
  return { kind: isResume ? 'resume' : 'cover_letter', value };
}
