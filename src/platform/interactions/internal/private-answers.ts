import { randomUUID } from 'node:crypto';
import { isInLinkPath } from '../../../shared/in-address.ts';
import { PII_PREFIX, PII_TOKENS } from '../../../shared/pii-token.ts';
import { withComposedLetters, withPlainCharacters } from '../../../shared/plain-characters.ts';
import { digitsOf, identifiesNobody, numberPattern } from '../../../shared/private-values.ts';
import { type Connection, keptStatement } from '../../db/index.ts';

/** Splits a text at what already stands for a private value, which is never changed, and keeps that. */
const TOKEN = new RegExp(`(${PII_TOKENS.source})`);
/** Between answers, so that one call of the profile's redactor does for all. */
const END = '\0';
/** Such as "May" or "Single": without a capital it is an ordinary word, which the assistant's own instructions may have. */
const NAME = /^\p{Lu}\p{L}*$/u;
const CAPITAL = /\p{Lu}/u;

export interface StoredAnswer {
  token: string;
  value: string;
}

interface SoughtAnswer extends StoredAnswer {
  /** Finds it with other signs between its characters. */
  number: RegExp | null;
}

/** Keeps answers that the asking run must not see, and the tokens that stand for them. */
export class PrivateAnswers {
  readonly #db: Connection;
  readonly #redactProfile: (text: string) => string;
  #stored: StoredAnswer[] = [];
  /** As they are searched for, the longest first. */
  #sought: SoughtAnswer[] = [];

  constructor(db: Connection, redactProfile: (text: string) => string) {
    this.#db = db;
    this.#redactProfile = redactProfile;
    this.#refresh();
  }

  /** The token that the run receives in place of the answer. */
  store(value: string): string {
    const token = `__PII_ANSWER_${randomUUID().replaceAll('-', '')}__`;
    this.#db.prepare('INSERT INTO interaction_private_values VALUES (?, ?)').run(token, value);
    this.#refresh();
    return token;
  }

  all(): readonly StoredAnswer[] {
    this.#refresh();
    return this.#stored;
  }

  /** For a text without the values of the profile. */
  redact(text: string): string {
    this.#refresh();
    if (this.#sought.length === 0) return text;
    const draft = new Draft(withComposedLetters(text));
    const mixed = text.includes(PII_PREFIX) ? this.#mixedWithProfile() : [];
    const digits = digitsOf(text); // most numbers are not even in there, which saves a slow search for each
    for (const [index, { token, value, number }] of this.#sought.entries()) {
      if (mixed[index]) draft.replace(mixed[index], token);
      draft.replaceBetweenTokens(value, token);
      if (number && digits.includes(digitsOf(value))) draft.replaceNumber(number, token);
    }
    return draft.isChanged ? draft.text : text;
  }

  restore(text: string): string {
    if (!text.includes('__PII_ANSWER_')) return text;
    this.#refresh();
    return this.#stored.reduce((restored, { token, value }) => restored.replaceAll(token, () => value), text);
  }

  /**
   * An answer such as a relative's name can hold a value of the profile, whose placeholder then stands in it. Gives each
   * answer as it is then, or null for one without such a value, or with nothing else.
   */
  #mixedWithProfile(): (string | null)[] {
    const answers = this.#sought.map(({ value }) => value.replaceAll(END, ' '));
    const redacted = this.#redactProfile(answers.join(END)).split(END);
    return answers.map((answer, index) => {
      const mixed = redacted[index]!;
      const isMixed = mixed !== answer && /[\p{L}\p{N}]/u.test(mixed.replace(PII_TOKENS, ''));
      return isMixed ? plain(mixed) : null;
    });
  }

  /**
   * Reads the answers only after a change, which the last one's token shows. Once the database has closed, those known
   * last count: what fails during the shutdown is told without them, too.
   */
  #refresh(): void {
    if (!this.#db.open) return;
    const newest = 'SELECT token FROM interaction_private_values ORDER BY rowid DESC LIMIT 1';
    const last = keptStatement<[], { token: string }>(this.#db, newest).get()?.token;
    if (last === this.#stored.at(-1)?.token) return;
    const all = 'SELECT token, value FROM interaction_private_values ORDER BY rowid';
    this.#stored = this.#db.prepare<[], StoredAnswer>(all).all();
    this.#sought = this.#stored
      // Or nobody could say "Yes" or "2" to the assistant any more.
      .filter(({ value }) => !identifiesNobody(value) && !/^\d{1,2}$/.test(value.trim()))
      .map(({ token, value }) => ({ token, value: plain(value.normalize()).trim(), number: numberPattern(value) }))
      .toSorted((a, b) => b.value.length - a.value.length);
  }
}

/** A text in which answers are replaced, one after the other. */
class Draft {
  text: string;
  isChanged = false;
  /** In which they are searched for. */
  #searched: string;

  constructor(text: string) {
    this.text = text;
    this.#searched = inLowerCase(plain(text));
  }

  replace(value: string, token: string): void {
    if (this.#searched.includes(inLowerCase(value))) this.#change(replaceWhole(this.text, value, token));
  }

  replaceBetweenTokens(value: string, token: string): void {
    if (!this.#searched.includes(inLowerCase(value))) return;
    this.#changeBetweenTokens((piece) => replaceWhole(piece, value, token));
  }

  replaceNumber(pattern: RegExp, token: string): void {
    this.#changeBetweenTokens((piece) =>
      piece.replace(pattern, (number, at: number) => (isInLinkPath(piece, at) ? number : token)),
    );
  }

  #changeBetweenTokens(change: (piece: string) => string): void {
    // The split keeps the tokens at the odd places.
    const pieces = this.text.split(TOKEN);
    this.#change(pieces.map((piece, index) => (index % 2 === 1 ? piece : change(piece))).join(''));
  }

  #change(text: string): void {
    if (text === this.text) return;
    this.text = text;
    this.#searched = inLowerCase(plain(text));
    this.isChanged = true;
  }
}

/** Only where no letter or digit touches the value: the answer "Bo" must not change the word "Boat". */
function replaceWhole(text: string, value: string, token: string): string {
  const searched = inLowerCase(plain(text));
  const sought = inLowerCase(value);
  const needsCapital = NAME.test(value);
  let result = '';
  let copied = 0;
  for (let at = searched.indexOf(sought); at >= 0; at = searched.indexOf(sought, at)) {
    const end = at + sought.length;
    const found = text.slice(at, end);
    const isWord = needsCapital && !CAPITAL.test(found);
    // The answer comes back as it was typed, and the link would lead elsewhere.
    const isOtherLink = plain(found) !== value && isInLinkPath(text, at);
    if (isWord || isOtherLink || isLetterOrDigit(text[at - 1]) || isLetterOrDigit(text[end])) {
      at += 1;
      continue;
    }
    result += text.slice(copied, at) + token;
    copied = end;
    at = end;
  }
  return result + text.slice(copied);
}

/** A line may break in an answer. All places in the text stay the same. */
function plain(text: string): string {
  // Spaces stay as they are: to replace each of them would take longer than the whole search.
  return withPlainCharacters(text).replace(/[^\S ]/g, ' ');
}

/** All places stay the same: no other letter becomes two. */
function inLowerCase(text: string): string {
  return text.replaceAll('İ', 'I').toLowerCase();
}

function isLetterOrDigit(character: string | undefined): boolean {
  return character !== undefined && /[A-Za-z0-9]/.test(character);
}
