const MAX_LENGTH = 100;
const MINUTE_MS = 60_000;

const WEEKDAY = String.raw`^(?:\p{L}+(?:[.,]+\s*|\s+))?`;
const MONTH = String.raw`(?<month>\p{L}{3,})\.?`;

/** A day as feeds write it, at the beginning of the text. A month is a number or a name. */
const DAYS = [
  /^(?<year>\d{4})(?:([-/.])(?<month>\d\d?)(?:\2(?<day>\d\d?))?)?(?!\d)/,
  /^(?<year>\d{4})(?<month>\d\d)(?<day>\d\d)(?!\d)/,
  /^(?<day>\d\d?)\.(?<month>\d\d?)\.(?<year>\d{4})(?!\d)/,
  /^(?<month>\d\d?)\/(?<day>\d\d?)\/(?<year>\d{4})(?!\d)/,
  RegExp(
    `${WEEKDAY}(?<day>\\d\\d?)(?:\\.|st|nd|rd|th|er)?[\\s-]*(?:de\\s)?${MONTH}[\\s,-]*(?:de\\s)?(?<year>\\d{4}|\\d\\d)(?![\\d:])`,
    'u',
  ),
  RegExp(`${WEEKDAY}${MONTH}\\s+(?<day>\\d\\d?)(?:st|nd|rd|th)?,?\\s+(?<year>\\d{4})(?!\\d)`, 'u'),
];
/** The year can stand behind the time. */
const YEAR_LAST = /^(\D+\d\d?)(\s+\d\d?:.*)\s(\d{4})$/;

const TIME =
  /^(?:T|,?\s+(?:(?:at|-)\s+)?)(?<hour>\d\d?):?(?<minute>\d\d)(?::?(?<second>\d\d)(?:[.,](?<fraction>\d+))?)?(?!\d)(?:\s*(?<half>[ap])\.?m\b\.?)?/i;
/** A name, an offset, or both: "GMT+2", "+0100 CET". */
const ZONE = /^\s*(?<name>[a-z]+)?\s*(?:(?<sign>[+-])(?<hours>\d\d?)(?::?(?<minutes>\d\d))?(?:\s+[a-z]+)?)?$/i;

/** By their hours from UTC. Names that mean several zones are left out. */
const ZONES: Record<string, string[]> = {
  '-8': ['PST'],
  '-7': ['PDT', 'MST'],
  '-6': ['MDT', 'CST'],
  '-5': ['CDT', 'EST'],
  '-4': ['EDT'],
  0: ['Z', 'UT', 'UTC', 'GMT', 'WET'],
  1: ['CET', 'MEZ', 'BST', 'WEST'],
  2: ['CEST', 'MESZ', 'EET'],
  3: ['EEST', 'MSK'],
  9: ['JST', 'KST'],
  10: ['AEST'],
  11: ['AEDT'],
};

/** The names of each month in the languages that feeds are often made in, without accents. Any beginning will do. */
const MONTHS = [
  'january janvier enero gennaio janeiro januari stycznia января',
  'february fevrier febrero febbraio fevereiro februari lutego февраля',
  'march mars marzo marco maart mrt marts marca марта',
  'avril abril aprile kwietnia апреля',
  'mayo maggio maio mei maja мая',
  'june juin junio giugno junho czerwca июня',
  'july juillet julio luglio julho lipca июля',
  'aout agosto augustus augusti sierpnia августа',
  'september septembre septiembre settembre setembro wrzesnia сентября',
  'october oktober octobre octubre ottobre outubro pazdziernika октября',
  'november novembre noviembre novembro listopada ноября',
  'december dezember decembre diciembre dicembre dezembro desember grudnia декабря',
].map((names) => names.split(' '));

/** The instant as ISO text, or null when this is no date. Without a zone it is taken as UTC, on every desktop. */
export function readDate(value: string): string | null {
  if (value.length > MAX_LENGTH) return null;
  // The zone's name can follow its offset in brackets.
  const text = value
    .replace(/\([^()]*\)\s*$/, '')
    .trim()
    .replace(YEAR_LAST, '$1 $3$2');
  for (const pattern of DAYS) {
    const found = pattern.exec(text);
    const day = found && dayFrom(found.groups!);
    if (day) return instant(day, text.slice(found[0].length));
  }
  return null;
}

type Groups = Record<string, string | undefined>;

function dayFrom({ year, month = '1', day = '1' }: Groups): Date | null {
  const monthIndex = /^\d/.test(month) ? Number(month) - 1 : monthNamed(month);
  const century = year!.length === 4 ? 0 : Number(year) < 50 ? 2000 : 1900;
  const date = new Date(0);
  date.setUTCFullYear(century + Number(year), monthIndex, Number(day)); // Date.UTC takes the year 1 for 1901
  // The 31st of February would be a day in March.
  return date.getUTCMonth() === monthIndex && date.getUTCDate() === Number(day) ? date : null;
}

function monthNamed(name: string): number {
  const plain = name.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase();
  return MONTHS.findIndex((names) => names.some((it) => it.startsWith(plain)));
}

function instant(day: Date, rest: string): string | null {
  const time = TIME.exec(rest);
  const zone = ZONE.exec(rest.slice(time?.[0].length ?? 0));
  const sinceMidnight = time ? timeOf(time.groups!) : 0;
  const offset = zone && offsetOf(zone.groups!);
  if (sinceMidnight === null || offset === null) return null;
  return new Date(day.getTime() + sinceMidnight - offset).toISOString();
}

function timeOf({ hour, minute, second = '0', fraction = '', half }: Groups): number | null {
  if (half && Number(hour) > 12) return null;
  const hours = half ? (Number(hour) % 12) + (half.toLowerCase() === 'p' ? 12 : 0) : Number(hour);
  const minutes = hours * 60 + Number(minute);
  const isTime = minutes <= 24 * 60 && Number(minute) < 60 && Number(second) <= 60; // with a leap second
  return isTime ? minutes * MINUTE_MS + Number(second) * 1_000 + Number(fraction.padEnd(3, '0').slice(0, 3)) : null;
}

function offsetOf({ name = 'UTC', sign = '+', hours = hoursOf(name), minutes = '0' }: Groups): number | null {
  if (hours === undefined || Number(hours) > 23 || Number(minutes) > 59) return null;
  return Number(`${sign}1`) * (Number(hours) * 60 + Number(minutes)) * MINUTE_MS;
}

function hoursOf(zone: string): string | undefined {
  return Object.keys(ZONES).find((hours) => ZONES[hours]!.includes(zone.toUpperCase()));
}
