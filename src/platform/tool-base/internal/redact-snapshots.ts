/** Of a line such as `- link "Jobs" [expanded=true, ref=e6]`: the role, the name, and the states. */
const LINE = /^( *- )([a-z]+)( ".*" \[)((?:[a-z]+(?:=\w+)?, )*)(?=ref=e\d+\])/gm;

const LETTER_A = 'a'.charCodeAt(0);
/** Characters that no text has, one for each letter. */
const FIRST_COVER = 0xfdd0;
const COVERS = /[\ufdd0-\ufde9]/g;

/** Leaves alone what the program itself writes into the snapshot of a page: a user may be called Link. */
export function redactWithSnapshots(text: string, redact: (text: string) => string): string {
  if (!text.includes('ref=e')) return redact(text);
  const covered = text.replace(LINE, (_, dash: string, role: string, name: string, states: string) => {
    return dash + cover(role) + name + cover(states);
  });
  return redact(covered).replace(COVERS, (it) => String.fromCharCode(it.charCodeAt(0) - FIRST_COVER + LETTER_A));
}

function cover(words: string): string {
  return words.replace(/[a-z]/g, (it) => String.fromCharCode(it.charCodeAt(0) - LETTER_A + FIRST_COVER));
}
