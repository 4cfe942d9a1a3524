import type { Steps } from './steps.ts';

/** Of a line such as `- link "Jobs" [expanded=true, ref=e6]`: the role, the name, and the states. */
const LINE = /^( *- )([a-z]+)( ".*" \[)((?:[a-z]+(?:=\w+)?, )*)(?=ref=e\d+\])/gm;
/** A placeholder where one of them may have been. */
const HIDDEN_WORD = /__PII_\w+?__(?: "|=|, [a-z]+[=,])/;

const LETTER_A = 'a'.charCodeAt(0);
/** Characters that no text has, one for each letter. */
const FIRST_COVER = 0xfdd0;
const COVERS = /[\ufdd0-\ufde9]+/g;

/** Leaves alone what the program itself writes into the snapshot of a page: a user may be called Link. */
export function* redactWithSnapshots(text: string, redact: (text: string) => Steps<string>): Steps<string> {
  const redacted = yield* redact(text);
  yield;
  if (!text.includes('ref=e') || !HIDDEN_WORD.test(redacted)) return redacted;
  const cover = remembering((words) => words.replace(/[a-z]/g, (it) => moved(it, FIRST_COVER - LETTER_A)));
  const uncover = remembering((word) => word.replace(/./g, (it) => moved(it, LETTER_A - FIRST_COVER)));
  const covered = text.replace(LINE, (_, dash: string, role: string, name: string, states: string) => {
    return dash + cover(role) + name + cover(states);
  });
  yield;
  return (yield* redact(covered)).replace(COVERS, uncover);
}

function moved(letter: string, by: number): string {
  return String.fromCharCode(letter.charCodeAt(0) + by);
}

/** A page has thousands of the same few words. */
function remembering(change: (words: string) => string): (words: string) => string {
  const known = new Map<string, string>();
  return (words) => {
    const result = known.get(words) ?? change(words);
    known.set(words, result);
    return result;
  };
}
