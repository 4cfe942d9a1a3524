/** In which texts name a month, besides that of the user's system. */
const LANGUAGES = ['en', 'de', 'fr', 'es', 'pt', 'it', 'nl', 'pl'];

/** Not over lines or columns. The number of "1. Jan" is that of a list, but not in "am 1. Jan". */
const BEFORE_MONTH =
  /(?:(?<![\d:])(?:\d\d?(?:st|nd|rd|th|er)?(?: of| de)?|(?:19|20)\d\d)|[\p{L},]\p{Zs}\d\d?\.)[\p{Zs}/-]$/iu;
/** "Jan 10:30" is the head of a message. */
const AFTER_MONTH = /^\.?(?:[\p{Zs}/-]\d\d?|(?:,|\p{Zs}de)?[\p{Zs}/-](?:19|20)\d\d)(?![\d:])/iu;

let months: Set<string> | undefined;

/** How texts write a date that the profile has as "1990-05-12" or "12.05.1990". None for any other value. */
export function writtenDates(value: string): string[] {
  const iso = isoDate(value);
  const date = new Date(iso ?? Number.NaN);
  if (!iso || Number.isNaN(date.getTime())) return [];
  const [year, month, day] = iso.split('-');
  const dates = ['', 'Z', '.000Z'].map((end) => `${iso}T00:00:00${end}`); // as programs write a day
  const withAndWithoutZeros = [
    { d: day, m: month, style: '2-digit' },
    { d: Number(day), m: Number(month), style: 'numeric' },
  ] as const;
  for (const { d, m, style } of withAndWithoutZeros) {
    for (const sign of ['/', '.', '-']) {
      dates.push([d, m, year].join(sign), [m, d, year].join(sign), [year, m, d].join(sign));
    }
    for (const length of ['long', 'short'] as const) {
      const name = date.toLocaleDateString('en', { month: length, timeZone: 'UTC' });
      dates.push(`${d} ${name} ${year}`, `${d} ${name}, ${year}`, `${d}-${name}-${year}`, `${name} ${d} ${year}`);
      const format = { day: style, month: length, year: 'numeric', timeZone: 'UTC' } as const;
      dates.push(...[undefined, ...LANGUAGES].map((language) => date.toLocaleDateString(language, format)));
    }
  }
  return [...new Set(dates)];
}

/** Whether texts name a month so, in full or for short. */
export function isMonth(word: string): boolean {
  months ??= new Set(LANGUAGES.flatMap((it) => [...monthsIn(it, 'long'), ...monthsIn(it, 'short')]));
  return months.has(word.toLowerCase());
}

/** Whether the month that may stand there is part of a date. */
export function isBesideDayOrYear(text: string, start: number, end: number): boolean {
  return BEFORE_MONTH.test(text.slice(Math.max(0, start - 10), start)) || AFTER_MONTH.test(text.slice(end, end + 10));
}

/** As they stand beside a day, which changes their ending in Polish. */
function monthsIn(language: string, month: 'long' | 'short'): string[] {
  const format = new Intl.DateTimeFormat(language, { day: 'numeric', month, timeZone: 'UTC' });
  return Array.from({ length: 12 }, (_, index) => {
    const name = format.formatToParts(Date.UTC(2000, index)).find((it) => it.type === 'month')!.value;
    return name.replace('.', '').toLowerCase();
  });
}

/** Undefined also where nobody can tell the day from the month. */
function isoDate(value: string): string | undefined {
  if (/^\d{4}-\d\d-\d\d$/.test(value)) return value;
  const [, first = '', sign, second = '', year] = /^(\d\d?)([./-])(\d\d?)\2(\d{4})$/.exec(value) ?? [];
  const isDayFirst = sign === '.' || Number(first) > 12;
  if (!year || (!isDayFirst && Number(second) <= 12)) return undefined;
  const [day, month] = isDayFirst ? [first, second] : [second, first];
  return [year, month.padStart(2, '0'), day.padStart(2, '0')].join('-');
}
