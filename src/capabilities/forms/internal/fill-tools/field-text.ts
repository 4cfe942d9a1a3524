/** A number as people write it, such as "$120,000" or "5 years". */
const NUMBER = /^(?:[A-Z]{3}|[$€£])?\s*(-?(?:\d{1,3}(?:,\d{3})+|\d+)(?:\.\d+)?)\s*(?:[A-Z]{3}|[$€£]|years?)?$/;
/** Such as "65.000 €", "1.250,50" and "8500,00": the comma stands before cents, and the dots part thousands. */
const EUROPEAN_NUMBER = /^\D*?(-?)([1-9]\d{0,2}(?:\.\d{3})+|\d+)(?:,(\d\d?))?\s*(?:[A-Z]{3}|[$€£])?$/;
const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec'];
/** What a telephone number or an amount may hold beside its digits, but not the cents: "85,00" is no 8500. */
const NUMBER_MARKS = /[.,]00(?=\s*[$€£]?$)|[\s()+\-/$€£]|,(?!\d\d\s*[$€£]?$)/g;
/** Pages may set them into a number. */
const DOTS_BEFORE_THOUSANDS = /\.(?=\d{3}(?!\d))/g;
const AMOUNT = /[$€£] ?\d|\d ?[,$€£]|^\d{2,}00$/;
/** Of countries whose numbers begin with a 0 where the code is left out. */
const CODES_FOR_ZERO =
  /^\+(?:2[07]|3[123]|4[013469]|6[012346]|8[124]|9[02458]|21[23]|23[34]|25[4-6]|35[389]|38[015-79]|9(?:66|7[12])) /;
/** Of a day or a month. */
const ISO_DATE = /^\d{4}-\d\d(?:-\d\d)?$/;
const WRITTEN_DATE = /^\d\d ?[/.-] ?\d\d ?[/.-] ?\d{4}$/;
/** Such as "DD/MM/YYYY" and "MM/YYYY", also in German, French, Spanish and Italian. */
const DATE_PROMPT =
  /\b(?:(?:[dtjg]{2} ?[/.-] ?mm|mm ?[/.-] ?dd|(?<!\p{L} ?[/.-] ?)mm) ?[/.-] ?[yja]{4}|yyyy ?[/.-] ?mm(?: ?[/.-] ?dd)?)\b/iu;
const DATE_OR_AMOUNT = /^(?:\d{4}-\d\d|\d{4}([-.])\d\d?\1\d\d?|\d\d?([-.])\d\d?\2\d{4}|\d+\.\d\d?)$/;

/** The one form that these take, for which a page shows the user a picker. */
export const VALUE_FORMS: Readonly<Record<string, string>> = {
  date: '2027-03-31',
  month: '2027-03',
  week: '2027-W13',
  time: '14:30',
  'datetime-local': '2027-03-31T14:30',
  color: '#1565c0',
};

/**
 * The value as a field holds it whose kind has a form of its own: the type of an input, "textarea" or "editable". The
 * prompt is what the page says about it.
 */
export function textFor(kind: string, value: string, prompt = ''): string {
  const text = value.replace(/\r\n?/g, '\n');
  if (kind === 'textarea' || kind === 'editable') return text;
  const line = text.replace(/\s*\n\s*/g, ' ');
  if (kind === 'email' || kind === 'url') return line.trim();
  if (kind === 'number') {
    return europeanNumber(line.trim()) ?? NUMBER.exec(line.trim())?.[1]?.replaceAll(',', '') ?? line;
  }
  if (kind === 'datetime-local') return line.trim().replace(' ', 'T');
  if (kind === 'date') return isoDateOf(line.trim()) ?? line;
  if (kind === 'time') return timeOf(line.trim()) ?? line;
  return dateAsPrompted(prompt, line.trim()) ?? line;
}

/** Undefined for a number that may as well be an English one, such as the grades "3.875" and "4.000". */
function europeanNumber(text: string): string | undefined {
  const [, sign, whole = '', cents] = EUROPEAN_NUMBER.exec(text) ?? [];
  const isEuropean = /€|R\$|\b(?:EUR|BRL|PLN|TRY|ARS|CLP|COP|IDR)\b/.test(text);
  const hasThousands = /\..*\.|^\d{2,3}\.000$/.test(whole) || (whole.includes('.') && isEuropean);
  return cents || hasThousands ? sign + whole.replaceAll('.', '') + (cents ? `.${cents}` : '') : undefined;
}

/** Some fields put the marks between the digits themselves, and would take a year for a day and a month. */
function dateAsPrompted(prompt: string, text: string): string | undefined {
  const [year, month, day] = (ISO_DATE.test(text) ? text : isoDateOf(text))?.split('-') ?? [];
  const [form] = DATE_PROMPT.exec(prompt) ?? [];
  if (!form || !year || !month) return undefined;
  const written = form.replace(/[yja]{4}/i, year).replace(/mm/i, month);
  return day || !/[dtjg]/i.test(written) ? written.replace(/[dtjg]{2}/i, day!) : undefined;
}

/** Of "9:30 PM". */
export function timeOf(text: string): string | undefined {
  const [, hour, minute = '00', half = ''] = /^(1[0-2]|0?[1-9])(?::([0-5]\d))? ?([ap])\.?m\.?$/i.exec(text) ?? [];
  const hours = (Number(hour) % 12) + (half.toLowerCase() === 'p' ? 12 : 0);
  return hour && `${String(hours).padStart(2, '0')}:${minute}`;
}

/** Of a date that can only be read in one way: "03/04/2026" is a day in March or in April. */
function isoDateOf(text: string): string | undefined {
  const numbers = /^(\d{1,2})[/.](\d{1,2})[/.](\d{4})$/.exec(text)?.slice(1).map(Number);
  if (numbers) {
    const [a, b, year] = numbers as [number, number, number];
    if (text.includes('.') && b <= 12) return isoDate(year, b, a); // with dots, the day comes first
    return a > 12 || b > 12 || a === b ? isoDate(year, Math.min(a, b), Math.max(a, b)) : undefined;
  }
  const [, before, name = '', after, year] =
    /^(\d{1,2} )?([a-z]{3})[a-z]*\.?,? (\d{1,2},? )?(\d{4})$/i.exec(text) ?? [];
  const day = Number.parseInt(before ?? after ?? '', 10);
  const month = MONTHS.indexOf(name.toLowerCase()) + 1;
  return month > 0 && day > 0 ? isoDate(Number(year), month, day) : undefined;
}

function isoDate(year: number, month: number, day: number): string {
  return [year, ...[month, day].map((it) => String(it).padStart(2, '0'))].join('-');
}

/**
 * Whether the page holds the text, be it that it has set a long number in its own way, or all in capitals. Telephone
 * fields may show the code of the country beside the number.
 */
export function isSameText(onPage: string, text: string): boolean {
  if ([plain(text), plain(text).toUpperCase()].includes(plain(onPage))) return true;
  if ([onPage, text].every((it) => /^\d{1,2}$/.test(it.trim()))) return Number(onPage) === Number(text); // of a date
  const [shownNumbers, numbers] = [numbersIn(onPage), numbersIn(text)];
  if (ISO_DATE.test(text.trim())) return sorted(shownNumbers) === sorted(numbers); // a page may turn the date round
  if (WRITTEN_DATE.test(text.trim()) && String(shownNumbers) === String(numbers)) return true;
  const [shown, digits] = [onPage.replace(DOTS_BEFORE_THOUSANDS, ''), text].map((it) =>
    it.replace(NUMBER_MARKS, ''),
  ) as [string, string];
  const isNegative = [onPage, text].map((it) => it.trim().startsWith('-'));
  if (!/^\d{4,}$/.test(digits) || isNegative[0] !== isNegative[1]) return false;
  if (isRange(text) && onPage.match(/\d[\d,.]*/g)?.length !== 2) return false; // its digits would make up one amount
  const isWithoutCode = text.trim().startsWith('+') && shown.length >= 6 && digits.length - shown.length <= 3;
  return shown === digits || (isWithoutCode && digits.endsWith(shown));
}

/** Whether an editor holds the text among others. */
export function hasText(onPage: string, text: string): boolean {
  return plain(onPage).includes(plain(text));
}

const numbersIn = (date: string) => date.match(/\d+/g)?.map(Number) ?? [];
const sorted = (numbers: number[]) => String(numbers.toSorted((a, b) => a - b));

/** Whether it is two amounts, such as "$120,000 - $140,000". Telephone numbers have dashes, too, but are seldom as round. */
function isRange(text: string): boolean {
  const parts = text.trim().split(/\s*[-/]\s*/);
  return parts.length === 2 && parts.every((it) => AMOUNT.test(it));
}

/** A telephone number as fields take it that know the country, or have no room for more. The first one is complete. */
export function shorterNumbers(text: string): string[] {
  const rest = text.replace(/^\+\d+ /, '');
  if (!/^[\d\s().-]{7,}$/.test(rest) || DATE_OR_AMOUNT.test(text.trim()) || isRange(text)) return [];
  const numbers = CODES_FOR_ZERO.test(text) && !rest.startsWith('0') ? [`0${rest}`, rest] : [rest];
  return numbers.flatMap((it) => [it, it.replace(/\D/g, '')]).filter((it) => it !== text);
}

/** Editors have their own way with empty lines, and other fields with the spaces at both ends. */
function plain(text: string): string {
  return text
    .replace(/\r\n?/g, '\n')
    .replace(/\n{2,}/g, '\n')
    .trim();
}
