import { randomUUID } from 'node:crypto';
import { PII_PREFIX, PII_TOKENS } from '../../../shared/pii-token.ts';
import type { Connection } from '../../db/index.ts';

/** Splits a text at what already stands for a private value, which is never changed, and keeps that. */
const TOKEN = new RegExp(`(${PII_TOKENS.source})`);

interface StoredAnswer {
  token: string;
  value: string;
}

/** Keeps answers that the asking run must not see, and the tokens that stand for them. */
export class PrivateAnswers {
  readonly #db: Connection;
  readonly #redactProfile: (text: string) => string;
  #known: StoredAnswer[] = [];

  constructor(db: Connection, redactProfile: (text: string) => string) {
    this.#db = db;
    this.#redactProfile = redactProfile;
    this.#all();
  }

  /** The token that the run receives in place of the answer. */
  store(value: string): string {
    const token = `__PII_ANSWER_${randomUUID().replaceAll('-', '')}__`;
    this.#db.prepare('INSERT INTO interaction_private_values VALUES (?, ?)').run(token, value);
    this.#known.push({ token, value });
    return token;
  }

  /** For a text without the values of the profile. */
  redact(text: string): string {
    const answers = this.#all().toSorted((a, b) => b.value.length - a.value.length);
    return answers.reduce((given, { token, value }) => {
      const redacted = this.#redactMixed(given, value, token);
      if (!redacted.includes(value)) return redacted;
      // The split keeps the tokens at the odd places.
      return redacted
        .split(TOKEN)
        .map((piece, index) => (index % 2 === 1 ? piece : replaceWhole(piece, value, token)))
        .join('');
    }, text);
  }

  /** An answer such as a relative's name can hold a value of the profile, whose placeholder then stands in it. */
  #redactMixed(text: string, value: string, token: string): string {
    if (!text.includes(PII_PREFIX)) return text;
    const mixed = this.#redactProfile(value);
    const isMixed = mixed !== value && /[\p{L}\p{N}]/u.test(mixed.replace(PII_TOKENS, ''));
    return isMixed ? replaceWhole(text, mixed, token) : text;
  }

  restore(text: string): string {
    if (!text.includes('__PII_ANSWER_')) return text;
    return this.#all().reduce((restored, { token, value }) => restored.replaceAll(token, () => value), text);
  }

  /** Those known last once the database has closed: what fails during the shutdown is told without them, too. */
  #all(): StoredAnswer[] {
    if (this.#db.open) {
      this.#known = this.#db.prepare<[], StoredAnswer>('SELECT token, value FROM interaction_private_values').all();
    }
    return this.#known;
  }
}

/** Only where no letter or digit touches the value: the answer "No" must not change the word "Note". */
function replaceWhole(text: string, value: string, token: string): string {
  let result = '';
  let copied = 0;
  for (let at = text.indexOf(value); at >= 0; at = text.indexOf(value, at)) {
    const end = at + value.length;
    if (isLetterOrDigit(text[at - 1]) || isLetterOrDigit(text[end])) {
      at += 1;
      continue;
    }
    result += text.slice(copied, at) + token;
    copied = end;
    at = end;
  }
  return result + text.slice(copied);
}

function isLetterOrDigit(character: string | undefined): boolean {
  return character !== undefined && /[A-Za-z0-9]/.test(character);
}
