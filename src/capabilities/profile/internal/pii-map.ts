import type { Connection } from '../../../platform/db/index.ts';
import { createLogger } from '../../../platform/logging/index.ts';
import { isInLinkPath } from '../../../shared/in-address.ts';
import { olderPiiToken, PII_PREFIX, piiToken } from '../../../shared/pii-token.ts';
import { withComposedLetters } from '../../../shared/plain-characters.ts';
import { digitsOf, identifiesNobody, isShortNumber, numberPattern } from '../../../shared/private-values.ts';
import type { ProfileField } from '../../../shared/sdk/index.ts';
import { PiiDraft, type Span } from './pii-draft.ts';
import { type EntryNumbers, extractPiiFromFields, type PiiEntry } from './pii-entries.ts';
import { endingOf, PhoneSearch } from './pii-phone-search.ts';
import { type Check, checksOf, type Spelling, waysToWrite } from './pii-spellings.ts';
import { saveEntries } from './pii-store.ts';
import { plainLetters, ValueSearch } from './pii-value-search.ts';

/** Other than one space between two words. */
const OTHER_SPACES = /\S(?:[^\S ]|\s\s)/;

const log = createLogger('profile');

/** The values of one profile and the placeholders that stand for them. */
export class PiiMap {
  #entries: PiiEntry[] = [];

  // Made from the entries for a fast way in both directions.
  /** With composed accents, the longest value first: a full name must go before the first name in it. */
  #ordered: Spelling[] = [];
  #values = new ValueSearch([]);
  /** By their place in the order. */
  #checks = new Map<number, Check>();
  #hasSpaces = false;
  #phones = new PhoneSearch([]);
  /** Such as those of accounts, which are written in groups of any size. */
  #numbers: { entry: PiiEntry; digits: string; pattern: RegExp }[] = [];
  #byValue = new Map<string, PiiEntry>();
  #byToken = new Map<string, PiiEntry>();

  buildFromFields(fields: readonly ProfileField[], numbers?: EntryNumbers): void {
    const entries = extractPiiFromFields(fields, numbers);
    this.#entries = entries;

    const sought = entries
      .filter((it) => !identifiesNobody(it.original) && !isOrdinaryNumber(it)) // but their placeholders come back as they were
      .map((it) => ({ ...it, original: it.original.normalize() }));
    this.#ordered = sought.flatMap(waysToWrite).toSorted((a, b) => b.original.length - a.original.length);
    this.#values = new ValueSearch(this.#ordered.map((it) => it.original));
    this.#checks = checksOf(this.#ordered);
    this.#hasSpaces = this.#ordered.some((it) => it.original.includes(' '));
    this.#phones = new PhoneSearch(this.#ordered.filter(isPhone));
    this.#numbers = sought.flatMap((entry) => {
      const pattern = entry.piiType === 'SENSITIVE' && numberPattern(entry.original);
      return pattern ? { entry, digits: digitsOf(entry.original), pattern } : [];
    });
    // Of entries with the same value or placeholder the first one counts.
    this.#byValue = new Map(sought.toReversed().map((it) => [it.original, it]));
    const renamed = entries.filter((it) => olderPiiToken(it.label) !== piiToken(it.label));
    const older = renamed.map((it) => [olderPiiToken(it.label), it] as const);
    const current = entries.map((it) => [it.replacement, it] as const);
    this.#byToken = new Map([...current, ...older].toReversed());

    const types = Object.entries(Object.groupBy(entries, (it) => it.piiType));
    log.info(`PII map built: ${types.map(([type, { length }]) => `${length} ${type}`).join(', ') || '0 entries'}`);
  }

  redact(text: string): string {
    // Files from a Mac are named with accents that are characters of their own.
    const { result, changed } = this.#redact(withComposedLetters(text));
    if (text) log.debug(`redacted: entries=${changed.length}/${this.#entries.length}, length=${text.length}`);
    for (const { label, piiType } of changed) log.trace(`redacted: ${label} (${piiType})`);
    return changed.length > 0 ? result : text;
  }

  restore(text: string): string {
    let result = '';
    let copied = 0;
    let found = 0;
    for (let start = text.indexOf(PII_PREFIX); start >= 0; start = text.indexOf(PII_PREFIX, start)) {
      const end = text.indexOf('__', start + PII_PREFIX.length) + 2;
      const entry = this.#byToken.get(text.slice(start, end));
      if (entry) {
        const { original, restored = original } = entry;
        const isInLink = entry.restored !== undefined && /[:/=]/.test(text[start - 1] ?? ''); // such as that of a call
        result += text.slice(copied, start) + (isInLink ? restored.replace(/[^+\d]/g, '') : restored);
        copied = end;
        found++;
      }
      start = entry ? end : start + 1;
    }
    if (text) log.debug(`restored: tokens=${found}, entries=${this.#entries.length}, length=${text.length}`);
    return result + text.slice(copied);
  }

  save(db: Connection, profileId: string): void {
    saveEntries(db, profileId, this.#entries);
  }

  #redact(text: string): { result: string; changed: PiiEntry[] } {
    // A value alone is told from others that are like it: a phone's number without its country code comes back as it was.
    const value = text.trim();
    const entry = this.#byValue.get(value);
    if (entry && !value.includes(PII_PREFIX)) {
      return { result: text.replace(value, () => entry.replacement), changed: [entry] };
    }

    const places = this.#findValues(text);
    const spaced = [...this.#findSpaced(text, places), ...this.#findNumbers(text)];
    const { stretches: numbers, endings } = this.#phones.find(text);
    if (places.size === 0 && numbers.length === 0 && spaced.length === 0) return { result: text, changed: [] };
    const phones = this.#phones.withoutRare(text, numbers);
    const rare = numbers.filter((it) => it.hasRare).flatMap((it) => this.#phones.amongNumbers(text, it));
    const asStored = [...places].filter(([index]) => isPhone(this.#ordered[index]!));
    const draft = new PiiDraft(text);
    const changed = this.#ordered.filter((entry, index) => {
      const starts = places.get(index);
      const spans = starts?.map((start) => ({ start, end: start + entry.original.length }));
      const hasWords = spans !== undefined && draft.replaceAtWordBoundaries(spans, entry);
      const hasVariants =
        isPhone(entry) &&
        endings.size > 0 &&
        endings.has(endingOf(digitsOf(entry.original))) &&
        draft.replacePhoneVariants(phones, entry, this.#wholePhones(asStored, index, rare));
      return hasWords || hasVariants;
    });
    const others = draft.replaceOtherPhones(numbers, this.#phones);
    // Last, so that names of which each stands on a line of its own are not made one.
    for (const { entry, spans } of spaced) if (draft.replaceAtWordBoundaries(spans, entry)) others.add(entry);
    return { result: draft.toString(), changed: [...new Set(changed).union(others)] };
  }

  #findValues(text: string): Map<number, number[]> {
    const places = this.#values.find(text);
    for (const [index, counts] of this.#checks) {
      const starts = places.get(index)?.filter((start) => counts(text, start));
      if (starts?.length) places.set(index, starts);
      else places.delete(index);
    }
    return places;
  }

  /** Values with line breaks or more spaces in them than in the profile, besides the places that are known. */
  #findSpaced(text: string, known: ReadonlyMap<number, number[]>): { entry: PiiEntry; spans: Span[] }[] {
    if (!this.#hasSpaces || !OTHER_SPACES.test(text)) return [];
    const counts = [...this.#values.countSpaced(text)].toSorted(([a], [b]) => a - b);
    let plain: string | undefined;
    return counts.flatMap(([index, count]) => {
      const entry = this.#ordered[index]!;
      if (entry.letters === 'added' || !entry.original.includes(' ') || count === known.get(index)?.length) return [];
      plain ??= plainLetters(text);
      const words = plainLetters(entry.original).split(/\s+/).map(RegExp.escape);
      const anywhere = RegExp(`(?=(${words.join('\\s+')}))`, 'g'); // also where two of them overlap
      const found = [...plain.matchAll(anywhere)].filter(([, it]) => OTHER_SPACES.test(it!));
      return { entry, spans: found.map(({ 1: it, index: start }) => ({ start, end: start + it!.length })) };
    });
  }

  #findNumbers(text: string): { entry: PiiEntry; spans: Span[] }[] {
    if (this.#numbers.length === 0) return [];
    const all = digitsOf(text); // most numbers are not even in there, which saves a slow search for each
    return this.#numbers.flatMap(({ entry, digits, pattern }) => {
      if (!all.includes(digits)) return [];
      const found = Array.from(text.matchAll(pattern), ({ 0: it, index }) => ({
        start: index,
        end: index + it.length,
      }));
      // The value comes back as in the profile, and the link would lead elsewhere.
      return { entry, spans: found.filter(({ start }) => !isInLinkPath(text, start)) };
    });
  }

  /** Of phones that are replaced later, as they stand in the profile or with rare punctuation: of each end, the start. */
  #wholePhones(asStored: readonly [number, number[]][], index: number, rare: readonly Span[]): Map<number, number> {
    const startOf = new Map(rare.map(({ start, end }) => [end, start]));
    for (const [other, starts] of asStored) {
      if (other <= index) continue;
      const { length } = this.#ordered[other]!.original;
      for (const start of starts) startOf.set(start + length, Math.min(start, startOf.get(start + length) ?? start));
    }
    return startOf;
  }
}

function isOrdinaryNumber({ piiType, original }: PiiEntry): boolean {
  return (piiType === 'ADDRESS' || piiType === 'DEMOGRAPHIC') && isShortNumber(original);
}

function isPhone(entry: PiiEntry): boolean {
  return entry.piiType === 'PHONE';
}
