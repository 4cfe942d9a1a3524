/*
 * Checks with three tables how a value becomes the text for a field, when the text on a page
 * stands for the one that was meant, and which shorter forms a telephone number has. Each row
 * becomes a test named after its values, so a new case needs only a row. The functions work on
 * plain strings, so no browser is needed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isSameText, shorterNumbers, textFor } from './field-text.ts';

/**
 * What can be read in two ways must come back as it was: "03/04/2027" stays, while the dots in
 * "03.04.1990" put the day first. Likewise "65.000" becomes 65000, but "4.000" may be a grade.
 */
const VALUES: [kind: string, value: string, text: string, prompt?: string][] = [
  ['text', '1 Main St\nPortland', '1 Main St Portland'],
  ['textarea', 'Dear all,\r\nhello', 'Dear all,\nhello'],
  ['email', ' ada@example.com ', 'ada@example.com'],
  ['number', '$120,000', '120000'],
  ['number', '5 years', '5'],
  ['number', '120k', '120k'],
  ['number', '65.000 €', '65000'],
  ['number', 'R$ 8.500,50', '8500.50'],
  ['number', 'R$ 8.500', '8500'],
  ['number', '8500,00', '8500.00'],
  ['number', '65.000', '65000'],
  ['number', '4.000', '4.000'],
  ['number', '$3.499', '3.499'],
  ['number', '3-5 years', '3-5 years'],
  ['date', '15/3/2027', '2027-03-15'],
  ['date', '3 March 2027', '2027-03-03'],
  ['date', '03/04/2027', '03/04/2027'],
  ['date', '03.04.1990', '1990-04-03'],
  ['date', 'March 2027', 'March 2027'],
  ['datetime-local', '2027-03-01 10:30', '2027-03-01T10:30'],
  ['time', '9:30 PM', '21:30'],
  ['time', '12 a.m.', '00:00'],
  ['time', '25 pm', '25 pm'],
  ['text', '2027-03-31', '03 / 31 / 2027', 'MM / DD / YYYY'],
  ['tel', '31 March 2027', '31.03.2027', 'z. B. TT.MM.JJJJ'],
  ['text', '2027-03-31', '31/03/2027', 'JJ/MM/AAAA'],
  ['text', '03/04/2027', '03/04/2027', 'DD/MM/YYYY'],
  ['text', '2027-03-31', '03/2027', 'MM/YYYY'],
  ['text', '2027-03', '03/2027', 'Worked since (MM/YYYY)'],
  ['text', '2027-03', '2027-03', 'DD/MM/YYYY'],
  ['text', '2027-03-31', '31/03/2027', 'gg/mm/aaaa'],
  ['text', '31/03/2027', '31/03/2027', 'd/mm/yyyy'],
];

for (const [kind, value, text, prompt] of VALUES) {
  test(`a field for ${kind} gets ${JSON.stringify(text)} for ${JSON.stringify(value)}`, () => {
    assert.equal(textFor(kind, value, prompt), text);
  });
}

/**
 * The two sides are not alike: only the text that was meant may have a country code more. "+1 212
 * 555 1234" has eleven digits and ends with the ten on the page, so it passes; "+15551234567" does
 * not end with 1555123456.
 */
const SHOWN: [onPage: string, text: string, isSame: boolean][] = [
  ['(555) 123-4567', '5551234567', true],
  ['212 555 1234', '+1 212 555 1234', true],
  ['(155) 512-3456', '+15551234567', false],
  ['120,000', '120000', true],
  ['1200.00', '120000', false],
  ['85,00', '8500', false],
  ['85,12', '8512', false],
  ['65.000,00', '65000', true],
  ['12,00,000', '1200000', true],
  ['3875', '3.875', false],
  ['$120,000.00', '120000', true],
  ['120000140000', '$120,000 - $140,000', false],
  ['120,000,140,000', '120000/140000', false],
  ['120,000 - 140,000', '$120,000-$140,000', true],
  ['5550132', '555-0132', true],
  ['K1A 0B1', 'k1a 0b1 ', true],
  ['-5000', '5000', false],
  ['03/31/2026', '2026-03-31', true],
  ['20/26/0331', '2026-03-31', false],
  ['3/31/2026', '03/31/2026', true],
  ['31/03/2026', '03/31/2026', false],
  ['05', '5', true],
  ['ada', 'Ada', false],
  ['Ada', 'Ada Lovelace', false],
];

for (const [onPage, text, isSame] of SHOWN) {
  // The name quotes both texts as JSON, so that a space at the end can be seen in the report.
  test(`${JSON.stringify(onPage)} ${isSame ? 'stands' : 'does not stand'} for ${JSON.stringify(text)}`, () => {
    assert.equal(isSameText(onPage, text), isSame);
  });
}

/**
 * The order counts, too: first the form with a 0 for countries that use one, then the one without,
 * each followed by its bare digits. A form equal to the input is left out, so "95814-1234" gives
 * only its digits.
 */
const NUMBERS: [text: string, shorter: string[]][] = [
  ['+1 (415) 555-0132', ['(415) 555-0132', '4155550132']],
  ['+33 6 12 34 56 78', ['06 12 34 56 78', '0612345678', '6 12 34 56 78', '612345678']],
  ['030 1234567', ['0301234567']],
  ['+4930123456', []], // its code has no end
  ['95814-1234', ['958141234']],
  ['5 years', []],
  ['2026-03-31', []],
  ['85000.50', []],
  ['120000-140000', []],
];

for (const [text, shorter] of NUMBERS) {
  test(`${JSON.stringify(text)} can be ${JSON.stringify(shorter)}`, () => {
    assert.deepEqual(shorterNumbers(text), shorter);
  });
}
