/*
 * Checks through the whole map which spellings of a profile value are hidden and which lookalikes
 * stay readable. A table holds the values with their texts, and the loop at the end makes a test
 * of each value. Streets without the rest of their address, and names that are also months, have
 * tests of their own. Every test builds its map straight from fields, so no database is needed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProfileField } from '../../../shared/sdk/index.ts';
import { PiiMap } from './pii-map.ts';

/**
 * "hidden" lists texts that must become the placeholder, "shown" those that must stay, mostly
 * because they are ordinary words, parts of the value or other numbers. Some values differ only in
 * what can be told from them: "5/13/1990" has one reading, as there is no month 13, while
 * "05/12/1990" may be in May or December, so neither date in words is hidden. Likewise "560001" is
 * also found as "560 001", but "10 000" stays, since a code of five digits is not split and this
 * looks like an amount.
 */
const cases: { piiType: ProfileField['piiType']; values: { value: string; hidden: string[]; shown: string[] }[] }[] = [
  {
    piiType: 'name',
    values: [
      { value: 'José Núñez', hidden: ['Jose Nunez', 'JOSE NUNEZ', 'jose\u0301 nunez', 'Jose\nNunez'], shown: ['Jose'] },
      { value: 'Jose Nunez', hidden: ['José Núñez', 'Jose\u0301 Nun\u0303ez'], shown: [] },
      { value: 'Zürich', hidden: ['Zurich', 'Zuerich', 'ZUERICH', 'Zu\u0308rich'], shown: ['Zuericher'] },
      { value: 'Mueller', hidden: ['Müller', 'MÜLLER'], shown: ['Muller'] },
      { value: 'Łódź', hidden: ['Lodz', 'LODZ'], shown: ['lodz'] },
      { value: 'Фёдоров', hidden: ['Федоров'], shown: [] },
      { value: 'Groß', hidden: ['Groß', 'Gross', 'GROSS'], shown: ['gross', 'groß'] },
      { value: 'Klein', hidden: ['Klein', 'KLEIN'], shown: ['klein'] },
      { value: 'Pará', hidden: ['Pará', 'pará'], shown: ['Para', 'para'] },
      { value: 'Thế', hidden: ['Thế', 'thế'], shown: ['The', 'the'] },
      { value: 'Lê', hidden: ['Lê'], shown: ['Le', 'LE'] },
      { value: 'Michael', hidden: ['michael'], shown: ['Michal'] },
      { value: 'Kühn', hidden: ['Kuhn', 'KÜHN'], shown: ['kühn', 'eva.kuhn@a.example'] },
    ],
  },
  {
    piiType: 'location',
    values: [
      { value: 'OX1 2JD', hidden: ['OX12JD', 'ox12jd'], shown: ['OX12JDE'] },
      { value: '114 55', hidden: ['11455'], shown: ['114'] },
      { value: '01310-100', hidden: ['01310100', '01310 100'], shown: ['01310'] },
      { value: '560001', hidden: ['560 001'], shown: ['560,001'] },
      { value: '201301', hidden: ['201301'], shown: ['2013-01-15'] },
      { value: 'AE', hidden: ['AE'], shown: ['Ä'] },
      { value: '10000', hidden: ['10000'], shown: ['10 000', '10-000'] },
      {
        value: '1200 Valencia Street, Apt 4',
        hidden: ['1200 Valencia St, Apt 4', '1200 VALENCIA ST APT 4', '1200 Valencia St. Apt 4'],
        shown: ['Valencia Street', '200 Valencia St, Apt 4'],
      },
      { value: '12 St James Pl', hidden: ['12 St James Place'], shown: ['12 St'] },
      { value: 'Hauptstr. 12', hidden: ['Hauptstraße 12', 'Hauptstrasse 12', 'Hauptstr 12'], shown: ['Hauptstr. 1'] },
    ],
  },
  {
    piiType: 'sensitive',
    values: [
      {
        value: 'NL91ABNA0417164300',
        hidden: ['NL91 ABNA 0417 1643 00', 'nl91-abna-0417-1643-00'],
        shown: ['NL91 ABNA 0417 1643 001', 'https://a.example/NL91-ABNA0417164300'],
      },
      { value: '123-45-6789', hidden: ['123456789', '123 45 6789'], shown: ['1234567890', '45-6789'] },
      {
        value: '1990-05-02',
        hidden: ['02/05/1990', '05/02/1990', '2.5.1990', '02-05-1990', '02 May 1990', 'May 2, 1990', '2 may 1990'],
        shown: ['3 May 1990', '12/05/1990', 'May 1990'],
      },
      {
        value: '1990-03-12',
        hidden: [
          '12. März 1990',
          '12 DE MARÇO DE 1990',
          '12 marca 1990',
          '12-Mar-1990',
          '12 March, 1990',
          '1990/03/12',
        ],
        shown: ['12. Mai 1990'],
      },
      {
        value: '1990-05-12',
        hidden: ['1990-05-12T00:00:00Z', '1990-05-12T00:00:00.000Z'],
        shown: ['1990-05-13T00:00:00Z'],
      },
      { value: '12.05.1990', hidden: ['1990-05-12', '12 mai 1990', '5/12/1990'], shown: ['5 December 1990'] },
      { value: '5/13/1990', hidden: ['13.05.1990'], shown: [] },
      { value: '05/12/1990', hidden: [], shown: ['12 May 1990', '5 December 1990'] },
    ],
  },
];

test('a street with its number is hidden also without the rest of the address, and comes back alone', () => {
  const map = new PiiMap();
  const value = '12 Main Street, Apt 4';
  map.buildFromFields([
    { id: '1', profileId: '1', label: 'Home', fieldType: 'text', piiType: 'location', value, sortOrder: 0 },
  ]);
  // The line break stands where the value has a comma, so only the street is to be found here.
  const text = 'Ship to 12 Main Street\nApt 4';
  assert.equal(map.redact(text), 'Ship to __PII_HOME_STREET__\nApt 4');
  // The placeholder must stand for the street alone. With the whole address in it, "Apt 4" would
  // come back twice.
  assert.equal(map.restore(map.redact(text)), text);
});

test('a name that is also a month stays in dates, and is hidden elsewhere', () => {
  const map = new PiiMap();
  // All in one map, with the value as label, so "Jan" becomes __PII_JAN__. "Maja" is here for "12
  // maja", the Polish way to write 12 May.
  const names = ['Jan', 'May', 'Maja'].map((value) => {
    return {
      id: value,
      profileId: '1',
      label: value,
      fieldType: 'text',
      piiType: 'name',
      value,
      sortOrder: 0,
    } as const;
  });
  map.buildFromFields(names);
  // A day or a year stands directly beside the month, before or after it, also with a dot, hyphen,
  // slash or ordinal ending.
  const dates = [
    ...['Mon, 12 Jan 2026 09:00', 'on Jan 12 at 3', 'Jan. 2nd, 2026', '12-Jan-26', '12/Jan/2026', 'am 12. Jan. um 9'],
    ...['in May 2026', 'the 12th of May', 'May, 2026', '12 maja'],
  ];
  for (const text of dates) assert.equal(map.redact(text), text);
  // Numbers are near here too, but make no date with the name: a time, a house number on the next
  // line, or cells parted by tabs. A comma may part a month from its year, as in "May, 2026"
  // above, but not from a day, as in "Jan, 30".
  const others = [
    'Hi Jan',
    'Jan, 30',
    'Jan\n12 High Street',
    '12\tJan\t2026',
    '10:30 Jan',
    'Jan 10:30',
    '1. Jan',
    'Jan 555-01',
  ];
  // Replaces the first "Jan" only, which is enough as each text has one. The numbers around it
  // must stay.
  for (const text of others) assert.equal(map.redact(text), text.replace('Jan', '__PII_JAN__'));
});

for (const { piiType, values } of cases) {
  for (const { value, hidden, shown } of values) {
    test(`${value} is hidden however it is written, but nothing else is`, () => {
      const map = new PiiMap();
      const field = { id: '1', profileId: '1', label: 'Own', fieldType: 'text', sortOrder: 0 } as const;
      // One value per map, so that no other entry can claim a spelling: a replaced spelling is
      // dropped where it has the letters of another entry's own value.
      map.buildFromFields([{ ...field, piiType, value }]);
      // The words around the value show that a match takes nothing from its neighbours and leaves
      // no part of the value behind.
      for (const text of hidden) assert.equal(map.redact(`a ${text}, b`), 'a __PII_OWN__, b');
      for (const text of shown) assert.equal(map.redact(`a ${text}, b`), `a ${text}, b`);
      // Whatever spelling was hidden, the one in the profile comes back: "Jose Nunez" returns as
      // "José Núñez". So the texts themselves are not compared after a restore.
      assert.equal(map.restore('__PII_OWN__'), value);
    });
  }
}
