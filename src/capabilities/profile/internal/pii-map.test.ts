/*
 * Checks both directions of a profile's placeholders: fields go through mapOf into a PiiMap,
 * redact turns a text into one with placeholders, and restore turns that back. Tables of fixed
 * cases come first, built on the shared fields phone, city, names and isFalse. Random texts
 * follow, compared with redactPlainly, a slow model of the same rules that passes over the text
 * once per entry, so a change of the matching rules has to be made in both. The last tests feed
 * very long texts and limit the time. Some cases demand the very text back, others accept the
 * spelling of the profile, such as a phone that gains its country code.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProfileField } from '../../../shared/sdk/index.ts';
import { extractPiiFromFields, type PiiEntry } from './pii-entries.ts';
import { PiiMap } from './pii-map.ts';

/**
 * The label serves as the id too, and sortOrder is 0 in each field, so only the place in the array
 * tells which field comes first. That place matters, as the first of several entries with the same
 * value or placeholder counts.
 */
const field = (
  label: string,
  piiType: ProfileField['piiType'],
  value: unknown,
  fieldType: ProfileField['fieldType'] = 'text',
): ProfileField => ({ id: label, profileId: '1', label, fieldType, value, piiType, sortOrder: 0 });

/**
 * The spaces around the number must not reach the entries: the first test expects '212 555 0142'
 * alone and '+1212 555 0142' with its code.
 */
const phone = field('Phone', 'phone', { countryCode: '+1', number: ' 212 555 0142 ' }, 'phone');
/**
 * The state is a number instead of a string and gives no entry.
 */
const city = field('Address', 'location', { city: 'Berlin', state: 5, postalCode: '94105' }, 'address');
const names = [field('First Name', 'name', 'Ann'), field('Last Name', 'name', 'Lee')];
/**
 * An entry is made for 'false', so its placeholder can be restored, but the word is not sought in
 * texts, where it would hide each ordinary "false".
 */
const isFalse = field('Requires Sponsorship', 'work_auth', 'false', 'boolean');

/**
 * buildFromFields fills the tables that redact and restore read. Before that call they are empty
 * and both hand a text back as it is.
 */
function mapOf(fields: readonly ProfileField[]): PiiMap {
  const map = new PiiMap();
  map.buildFromFields(fields);
  return map;
}

test('each field gives the entries of its type', () => {
  // The last five fields include four that must give nothing: a blank value, a phone without a
  // number, a phone that is a string without digits, and a field without a piiType. In the lists
  // the place of an item is kept even if its neighbours give nothing, so MIT behind an empty
  // record is SCHOOL_2, and the bare string 'Acme' adds no second employer.
  const fields = [
    ...names,
    phone,
    city,
    field('Education', 'school', [{}, { school: ' MIT ' }], 'education'),
    field('Experience', 'employer', [{ company: 'Acme' }, 'Acme'], 'experience'),
    isFalse,
    field('Race/Ethnicity', 'demographic', ' '),
    field('Phone 2', 'phone', { countryCode: '+1', number: '' }, 'phone'),
    field('Broken', 'phone', 'no record', 'phone'),
    field('Pronouns', null, 'they'),
  ];
  // The values are joined in the order in which each entry's properties were set, so a mere change
  // of that order in the extraction fails here. Optional properties appear only where they exist:
  // the phone has its restored form in third place, its number alone has a flag before the type.
  assert.deepEqual(
    extractPiiFromFields(fields).map((it) => Object.values(it).join(' | ')),
    [
      'First Name | Ann | __PII_FIRST_NAME__ | PERSON',
      'Last Name | Lee | __PII_LAST_NAME__ | PERSON',
      'Phone | +1212 555 0142 | +1 212 555 0142 | __PII_PHONE__ | PHONE',
      'Phone / Number | 212 555 0142 | __PII_PHONE_NUMBER__ | true | PHONE',
      'Address / City | Berlin | __PII_CITY__ | ADDRESS',
      'Address / Postal Code | 94105 | __PII_POSTAL_CODE__ | ADDRESS',
      'Education / 2 | MIT | __PII_SCHOOL_2__ | SCHOOL',
      'Experience / 1 | Acme | __PII_EMPLOYER_1__ | EMPLOYER',
      'Requires Sponsorship | false | __PII_REQUIRES_SPONSORSHIP__ | WORK_AUTH',
      'Full Name | Ann Lee | __PII_FULL_NAME__ | PERSON',
    ],
  );
});

/**
 * A full name given by the user wins over one put together. Otherwise first and last name are
 * joined, whatever stands before them in the label, unless they belong to someone else, such as a
 * contact or the mother.
 */
const fullNames = [
  { name: 'is made of the own names', fields: names, result: 'Ann Lee' },
  {
    name: 'stays as the user gave it',
    fields: [field('Full Name', 'name', 'Ann B. Lee'), ...names],
    result: 'Ann B. Lee',
  },
  {
    name: 'has nothing of the names of others',
    fields: [field('Contact First Name', 'name', 'Bo'), ...names, field("Mother's Last Name", 'name', 'Ray')],
    result: 'Ann Lee',
  },
  {
    name: 'is made of names with other labels',
    fields: [field('Legal First Name', 'name', 'Ann'), field('Legal Last Name', 'name', 'Lee')],
    result: 'Ann Lee',
  },
];
for (const { name, fields, result } of fullNames) {
  test(`the full name ${name}`, () => assert.equal(mapOf(fields).restore('__PII_FULL_NAME__'), result));
}

// Each pair found in the text needs a placeholder with a number of its own, or restore could not
// tell 'Ana Santos' from 'Ana Beatriz Santos'. 'Ana de Lima' stays, since a part of the first name
// alone is not enough to hide it.
test('one of several first names is hidden with one of several surnames, and comes back as it was', () => {
  const map = mapOf([field('First Name', 'name', 'Ana Beatriz'), field('Last Name', 'name', 'Oliveira de Santos')]);
  const text = 'Ana Santos, Beatriz Oliveira, Ana Beatriz Santos; Ana de Lima';
  assert.match(map.redact(text), /^(__PII_FULL_NAME_\d__(, |; )){3}Ana de Lima$/);
  assert.equal(map.restore(map.redact(text)), text);
});

/**
 * Where text and redacted are the same, nothing may be replaced. Underscores add up: in
 * 'Ann_Berlin_Ann' two close a placeholder, one is from the text and two open the next, which
 * makes five in a row. A phone written just like the stored number becomes PHONE_NUMBER, which
 * restores without a country code, while other spellings become PHONE.
 */
const cases = [
  { name: 'the longest value first', text: 'Ann Lee, Ann', redacted: '__PII_FULL_NAME__, __PII_FIRST_NAME__' },
  { name: 'whole words in any case', text: 'berlin BERLIN Berliner', redacted: '__PII_CITY__ __PII_CITY__ Berliner' },
  { name: 'an underscore ends a word', text: 'Berlin_Office', redacted: '__PII_CITY___Office' },
  {
    name: 'values between underscores',
    text: 'Ann_Berlin_Ann',
    redacted: '__PII_FIRST_NAME_____PII_CITY_____PII_FIRST_NAME__',
  },
  { name: 'whole words of any script', text: 'éAnn, странная Анна', redacted: 'éAnn, странная __PII_RUSSIAN__' },
  { name: 'a name with an ending of its own script', text: 'для Аннам', redacted: 'для __PII_RUSSIAN__м' },
  { name: 'a value in a script without spaces', text: '私はAnnです', redacted: '私は__PII_FIRST_NAME__です' },
  { name: 'numbers are words, too', text: 'zip 94105, not 941050', redacted: 'zip __PII_POSTAL_CODE__, not 941050' },
  { name: 'no answer that anybody may give', text: 'false or true, yes or no', redacted: 'false or true, yes or no' },
  { name: 'no "other" and no single letter', text: 'I have a plan, any other?', redacted: 'I have a plan, any other?' },
  { name: 'a single letter that is a name', text: '王女士', redacted: '__PII_CHINESE__女士' },
  {
    name: 'a value that is also a word only with its capital',
    text: 'White, WHITE, a white shirt; Will will come, will.x@a.example',
    redacted: '__PII_RACE__, __PII_RACE__, a white shirt; __PII_FRIEND__ will come, __PII_FRIEND__.x@a.example',
  },
  {
    name: 'two letters only where they are no word',
    text: 'In Gary, IN, we live in; Li, LI, li',
    redacted: 'In Gary, __PII_REGION__, we live in; __PII_PEN_NAME__, __PII_PEN_NAME__, li',
  },
  {
    name: 'a phone in other spellings',
    text: '+1 212 555 0142 or 212-555-0142',
    redacted: '__PII_PHONE__ or __PII_PHONE__',
  },
  { name: 'a phone without its area code', text: 'Call 555-0142', redacted: 'Call __PII_PHONE__' },
  { name: 'a phone in brackets', text: '((212) 555-0142)', redacted: '(__PII_PHONE__)' },
  {
    name: 'a phone below a postal code or another phone that ends like its code',
    text: 'TX 78701\n(212) 555-0142, (737) 555-0141\n212 555 0142',
    redacted: 'TX 78701\n__PII_PHONE__, (737) 555-0141\n__PII_PHONE_NUMBER__',
  },
  { name: 'a phone and a year', text: '212 555 0142 2024', redacted: '__PII_PHONE_NUMBER__ 2024' },
  { name: 'digits at an underscore', text: 'id_2125550142', redacted: 'id_2125550142' },
  { name: 'a whole value is that value', text: '212 555 0142\n', redacted: '__PII_PHONE_NUMBER__\n' },
  { name: 'a number over two lines', text: 'Call 212\n555.0142', redacted: 'Call __PII_PHONE__' },
  {
    name: 'placeholders stay',
    text: '__PII_CITY__ __PII_ANN_LEE__ __PII_ANSWER_2125550142__',
    redacted: '__PII_CITY__ __PII_ANN_LEE__ __PII_ANSWER_2125550142__',
  },
  {
    name: 'a value between placeholders',
    text: '__PII_X__Ann__PII_Y__',
    redacted: '__PII_X____PII_FIRST_NAME____PII_Y__',
  },
  { name: 'letters that change in lower case', text: 'IZMIR izmir', redacted: '__PII_HOME__ __PII_HOME__' },
  {
    name: 'capitals without the accent or dot of the small letter',
    text: 'AYDIN, ΠΑΠΑΔΆΚΗΣ, ΠΑΠΑΔΑΚΗΣ',
    redacted: '__PII_TURKISH__, __PII_GREEK__, __PII_GREEK__',
  },
  { name: 'an accent of its own', text: 'Jose\u0301.pdf', redacted: '__PII_NICKNAME__.pdf' },
  { name: 'no other accent', text: 'cafe\u0301', redacted: 'cafe\u0301' },
  { name: 'a value with such an accent', text: 'Zoë, Zoe\u0308', redacted: '__PII_ALIAS__, __PII_ALIAS__' },
  { name: 'a value of Korean letters in parts', text: '\u1100\u1175\u11b7', redacted: '__PII_KOREAN__' },
  {
    name: 'other quotes, dashes and spaces',
    text: "Jean–Luc\u00a0O’Neill, Jean-Luc O'Neill",
    redacted: '__PII_WRITER__, __PII_WRITER__',
  },
  {
    name: 'a value over two lines, or with more spaces',
    text: "Ann\nLee, JEAN–LUC\r\n  O’Neill, Jean-Luc O'Neill, Jean-Luc\tO'Neills",
    redacted: "__PII_FIRST_NAME__\n__PII_LAST_NAME__, __PII_WRITER__, __PII_WRITER__, Jean-Luc\tO'Neills",
  },
  { name: 'a phone and a time', text: '(212) 555-0142 12:30', redacted: '__PII_PHONE__ 12:30' },
  { name: 'a phone between numbers', text: '7 +1 (212) 555-0142 12', redacted: '7 __PII_PHONE__ 12' },
  { name: 'a phone behind a number', text: '2024 212.555.0142 9', redacted: '2024 __PII_PHONE__ 9' },
  {
    name: 'a phone in a list',
    text: '212.555.0142\n212.555.0143\n212.555.0144',
    redacted: '__PII_PHONE__\n212.555.0143\n212.555.0144',
  },
  {
    name: 'a phone with dashes and slashes',
    text: '212–555–0142, 212/555/0142, 212/555-0142 9, 212/5550143',
    redacted: '__PII_PHONE__, __PII_PHONE__, __PII_PHONE__ 9, 212/5550143',
  },
  { name: 'a phone with a slash behind a name', text: 'id_212/555-0142', redacted: 'id_212/__PII_PHONE__' },
  { name: 'no part of a longer number', text: '2125550142999 12', redacted: '2125550142999 12' },
  { name: 'nothing', text: '', redacted: '' },
];
for (const { name, text, redacted } of cases) {
  test(`redacts: ${name}`, () => {
    // These fields are in the map of each case above, so one more value here can change the result
    // of cases that have nothing to do with it. 'İzmir' grows by one code unit in lower case,
    // which shifts places found in a lowered text against the text itself. 'No', 'Other' and the
    // single letter 'A' must stay unsought, though the single letters '김' and '王' are hidden.
    const others = [
      field('Home', 'sensitive', 'İzmir'),
      field('Nickname', 'name', 'José'),
      field('Alias', 'name', 'Zoe\u0308'),
      field('Korean', 'name', '김'),
      field('Russian', 'name', 'Анна'),
      field('Writer', 'name', "Jean-Luc O'Neill"),
      field('Region', 'location', 'IN'),
      field('Pen name', 'name', 'Li'),
      field('Veteran', 'demographic', 'No'),
      field('Work Authorization', 'work_auth', 'Other'),
      field('Middle Name', 'name', 'A'),
      field('Chinese', 'name', '王'),
      field('Turkish', 'name', 'Aydın'),
      field('Greek', 'name', 'Παπαδάκης'),
      field('Race', 'demographic', 'White'),
      field('Friend', 'name', 'Will'),
    ];
    assert.equal(mapOf([...names, phone, city, isFalse, ...others]).redact(text), redacted);
  });
}

/**
 * A result of null means that the text stays as it is. In '__PII___PII_CITY__' the unknown
 * '__PII___' is looked up first; the search then goes on one character after its start, not behind
 * its end, and so still finds __PII_CITY__, which shares two underscores with it. The colon before
 * the sponsorship placeholder does not count as a link, because only entries with a restored form
 * are shortened there.
 */
const restored = [
  { name: 'every placeholder', text: '__PII_CITY___Office, __PII_FULL_NAME__', result: 'Berlin_Office, Ann Lee' },
  { name: 'what older texts hid', text: '{"done":__PII_REQUIRES_SPONSORSHIP__}', result: '{"done":false}' },
  { name: 'the first of two addresses', text: '__PII_POSTAL_CODE__', result: '94105' },
  { name: 'no other placeholders', text: '__PII_ANSWER_1__ __pii_city__ __PII_CITY_', result: null },
  {
    name: 'one after a broken one',
    text: '__PII___PII_CITY__ __PII_X__PII_CITY__',
    result: '__PII_Berlin __PII_XBerlin',
  },
];
for (const { name, text, result } of restored) {
  test(`restores ${name}`, () => {
    // The second address has a city and a postal code as well, and neither may take over the
    // placeholders of the first.
    const second = field('Second', 'location', { city: 'Paris', postalCode: '75001' }, 'address');
    assert.equal(mapOf([...names, city, isFalse, second]).restore(text), result ?? text);
  });
}

// The text has the number just as it is stored, so it has to get the placeholder of the number
// alone. That of the whole phone would bring it back with the country code in front.
for (const number of ['(415) 555-0132', '0171 / 555 12 34']) {
  test(`the number ${number} comes back as it stands in the profile`, () => {
    const map = mapOf([field('Phone', 'phone', { countryCode: '+1', number }, 'phone')]);
    const text = `Call ${number}, please`;
    assert.equal(map.redact(text), 'Call __PII_PHONE_NUMBER__, please');
    assert.equal(map.restore(map.redact(text)), text);
  });
}

/**
 * Without a result, the phone comes back as the text has it. A zero for calls within the country
 * goes when the code is added, so '07700 900123' with +44 gives '+44 7700 900123', but the zero
 * after +39 belongs to the number and stays. A code within the number itself, as '+49' or '0049',
 * wins over the countryCode beside it.
 */
const dialled = [
  { code: '+44', number: '07700 900123', text: '+44 7700 900123' },
  { code: '+49', number: '(0)171 5551234', text: '+49 171 5551234' },
  { code: '+39', number: '06 1234567', text: '+39 06 1234567' },
  { code: '+1', number: '415-555-0132', text: '(415) 555-0132', result: '+1 415-555-0132' },
  { code: '+33', number: '6 12 34 56 78', text: '06 12 34 56 78', result: '+33 6 12 34 56 78' },
  { code: '+33', number: '6 12 34 56 78', text: '+33 (0)6.12.34.56.78', result: '+33 6 12 34 56 78' },
  { code: '+49', number: '171 5551234', text: '(0)171 555 12 34', result: '+49 171 5551234' },
  { code: '+44', number: '07700 900123', text: '+447700900123', result: '+44 7700 900123' },
  { code: '+1', number: '+1 415-555-0132', text: '+1 415-555-0132' },
  { code: '+7', number: '916 123 45 67', text: '8 (916) 123-45-67', result: '+7 916 123 45 67' },
  { code: '+1', number: '1-415-555-0132', text: '1-415-555-0132', result: '+1 415-555-0132' },
  { code: '+49', number: '0049 171 5551234', text: '0171 5551234', result: '+49 171 5551234' },
  { code: '+1', number: '+49 171 5551234', text: '0171 5551234', result: '+49 171 5551234' },
];
for (const { code, number, text, result = text } of dialled) {
  test(`the number ${text} comes back as one that can be dialled`, () => {
    const map = mapOf([field('Phone', 'phone', { countryCode: code, number }, 'phone')]);
    assert.equal(map.redact(`Call ${text} now`), 'Call __PII_PHONE__ now');
    assert.equal(map.restore('Call __PII_PHONE__ now'), `Call ${result} now`);
    // Behind a colon, slash or equals sign restore keeps only digits and the plus, so '+1
    // 415-555-0132' becomes '+14155550132' in the link.
    assert.equal(map.restore('tel:__PII_PHONE__'), `tel:${result.replace(/[ -]/g, '')}`);
  });
}

const written = [
  '0171/555 12 34',
  '01715551234',
  '+49 171 5551234',
  '+49 (0)171 555 12 34',
  '+491715551234',
  '0049 171 5551234',
];
const zeros = [{ countryCode: '+49', number: '0171 5551234' }, '0171 5551234', '+49 171 5551234', '+49 (0)171 5551234'];
for (const value of zeros) {
  test(`the phone ${JSON.stringify(value)} is hidden with and without its zero and the code of its country`, () => {
    const map = mapOf([field('Phone', 'phone', value, typeof value === 'string' ? 'text' : 'phone')]);
    // Either placeholder will do, as the spelling decides which entry matches. The fixed words at
    // both ends make the test fail if a '+49' or '(0)' is left beside the placeholder.
    for (const text of written) assert.match(map.redact(`Call ${text} now`), /^Call __PII_PHONE(_NUMBER)?__ now$/);
  });
}

test('a number before a phone is not taken for its zero', () => {
  const map = mapOf([field('Phone', 'phone', '+1 212 555 0142')]);
  // A single 0, or the 00 of a time, looks like the zeros that may be dialled before a number.
  // Here they must stay in the text and only the ten digits go.
  for (const text of ['0 212 555 0142', '12:00 212 555 0142']) {
    assert.equal(map.redact(`At ${text}`), `At ${text.replace('212 555 0142', '__PII_PHONE__')}`);
  }
});

const X = 'a.example/in/ann';
for (const value of [`https://www.${X}`, `https://www.${X}/`, `https://${X}`, `www.${X}/`, X]) {
  test(`the link ${value} is hidden however a text writes it, and comes back as it was`, () => {
    const map = mapOf([field('LinkedIn URL', 'url', value), field('Website', 'url', 'https://www.b.example/')]);
    for (const start of ['https://www.', 'https://', 'http://', 'www.', '']) {
      for (const end of ['', '/', '/posts']) {
        const text = `Ann | ${start}${X}${end} | b.example`;
        const redacted = map.redact(text);
        assert.match(redacted, /^Ann \| (http:\/\/|www\.)*__PII_LINKEDIN_URL\w*__(\/|\/posts)? \| b\.example$/);
        assert.equal(map.restore(redacted), text);
      }
    }
  });
}

// Short numbers of the types ADDRESS and DEMOGRAPHIC are kept out of the search, even if the text
// is nothing but '2000', while the four digits of the PIN are sought as SENSITIVE. The
// placeholders are taken from all entries, so texts that already hold them can still be restored.
test('a postal code or an age of few digits is no price or year, but comes back', () => {
  const home = field('Address', 'location', { city: 'Sydney', postalCode: '2000' }, 'address');
  const map = mapOf([home, field('Age', 'demographic', '34'), field('PIN', 'sensitive', '4821')]);
  assert.equal(map.redact('34 for $2000 in Sydney, 4821'), '34 for $2000 in __PII_CITY__, __PII_PIN__');
  assert.equal(map.redact('2000'), '2000');
  assert.equal(map.restore('__PII_POSTAL_CODE__, __PII_AGE__'), '2000, 34');
});

test('an address that holds a name without its accents comes back as it was', () => {
  const map = mapOf([field('Last Name', 'name', 'García'), field('City', 'location', 'München')]);
  // Replacing the name within an address would bring back 'García' and change where the address
  // leads. As a word of its own behind it, 'Garcia' is hidden.
  const text = 'a.garcia@example.com, https://a.example/in-muenchen?q=1, "www.munchen.example": ';
  assert.equal(map.redact(`${text}Garcia`), `${text}__PII_LAST_NAME__`);
});

// 'Jose' is also a way to write 'José' without its accent, so the exact value must win over the
// looser spelling of the other.
test('values that differ only in an accent come back as they were', () => {
  const map = mapOf([field('Legal', 'name', 'José'), field('Preferred', 'name', 'Jose')]);
  assert.equal(map.redact('José or Jose'), '__PII_LEGAL__ or __PII_PREFERRED__');
});

test('what is written about either of two addresses comes back as it was', () => {
  const [empty, home, summer] = [{ city: ' ' }, { city: 'Berlin' }, { city: 'Rome', country: 'Italy' }].map((value) =>
    field('Address', 'location', value, 'address'),
  );
  const map = mapOf([empty!, home!, summer!]);
  const text = 'From Berlin to Rome, Italy';
  // The number belongs to the address and not to the part: Italy is the first country but gets
  // COUNTRY_2, like Rome beside it. The blank address uses up no number, so Berlin has none.
  assert.equal(map.redact(text), 'From __PII_CITY__ to __PII_CITY_2__, __PII_COUNTRY_2__');
  assert.equal(map.restore(map.redact(text)), text);
});

test('values whose labels are in another script come back as they were, also in older texts', () => {
  const phones = ['Телефон', 'Мобильный'].map((label, index) =>
    field(label, 'phone', { countryCode: '+7', number: `912 345678${index}` }, 'phone'),
  );
  const map = mapOf([field('Отчество', 'name', 'Иванович'), field('Паспорт', 'sensitive', '4509 123456'), ...phones]);
  const text = 'Иванович, 4509 123456, +7 912 3456780, +7 912 3456781';
  // Without the u flag \w takes only Latin letters, digits and underscores, so placeholders with
  // letters of the label's own script would fail here.
  assert.match(map.redact(text), /^(__PII_\w+?__(, |$)){4}$/);
  assert.equal(map.restore(map.redact(text)), text);
  // This is the older placeholder of such a label. Several labels may share it, and then the first
  // entry counts; a current placeholder goes before an older one of the same name.
  assert.equal(map.restore('__PII___'), 'Иванович');
});

test('values whose labels differ only in a sign come back as they were', () => {
  const labels = ['E-mail', 'E mail', 'E mail 2', 'e_mail'];
  const map = mapOf(labels.map((label, index) => field(label, 'email', `ann${index}@example.com`)));
  const text = 'ann0@example.com, ann1@example.com, ann2@example.com, ann3@example.com';
  // 'E mail' can't have E_MAIL, which the first field took, nor E_MAIL_2, which the label 'E mail
  // 2' gives by itself, so it goes on to E_MAIL_3.
  assert.equal(map.redact(text), '__PII_E_MAIL__, __PII_E_MAIL_3__, __PII_E_MAIL_2__, __PII_E_MAIL_4__');
  assert.equal(map.restore(map.redact(text)), text);
});

test('values whose fields have the same label come back as they were', () => {
  const fields = ['', '0171 5551234', '089 7654321'].map((number) =>
    field('Phone', 'phone', { countryCode: '+49', number }, 'phone'),
  );
  const emails = ['old@example.com', 'new@example.com'].map((it) => field('Email', 'email', it));
  const map = mapOf([...fields, ...emails, field('Email 2', 'email', 'last@example.com')]);
  const text = 'old@example.com, new@example.com, last@example.com, +49 171 5551234, +49 89 7654321, +49';
  // The phone without a number takes no placeholder, so the second field is plain PHONE. The
  // second of two equal labels gets EMAIL_2, and the label 'Email 2' has to give way with
  // EMAIL_2_2. The bare '+49' at the end of the text is no phone and stays.
  const tokens = ['EMAIL', 'EMAIL_2', 'EMAIL_2_2', 'PHONE', 'PHONE_2'].map((it) => `__PII_${it}__`);
  assert.equal(map.redact(text), `${tokens.join(', ')}, +49`);
  assert.equal(map.restore(map.redact(text)), text);
});

// Made to overlap, to hold each other and to touch placeholders.
const VALUES = [
  'Ann',
  'Ann Lee',
  'Lee',
  'Lee Ann Lee',
  'New York',
  'York University',
  'été',
  'ΟΔΟΣ',
  '5',
  '_',
  'PII',
  '94105',
  `${'a b '.repeat(40)}c`,
];
/**
 * '+1' has fewer than the seven digits that a phone needs to be sought in other spellings, while
 * '0142 212' has just seven and starts with digits on which others end. Values with words in them
 * can only be matched whole where those words are to be hidden, too.
 */
const PHONES = [
  '+1',
  '212 555 0142',
  '+1212 555 0142',
  '555-0142',
  'call 555-0142 now',
  '0142 212',
  'Ann 212 555 0142',
];
/**
 * Near misses: a longer word around a name, the beginning of the long value that breaks off, the
 * bare start of a placeholder, and a whole placeholder that no entry has.
 */
const NOISE = ['x', 'a b a b', '1', '0142', '2024', 'Annie', '__PII_', '__PII_FOO__'];
/**
 * The space stands here three times to be drawn in three of ten cases. The empty string glues two
 * parts together, and 'é' is a letter, so it stops a match right behind it.
 */
const ONE_SPACE = [' ', ' ', ' ', ', ', '', '-', '_', '(', '+', 'é'];
const SEPARATORS = [...ONE_SPACE, '\n', '  '];

test('a random text comes out as if each entry had read all of it', () => {
  const random = randomSource();
  for (let round = 0; round < 300; round++) {
    const fields = Array.from({ length: 1 + random(8) }, (_, index) => {
      return field(`Field ${index}`, pick(random, ['name', 'phone']), pick(random, [...VALUES, ...PHONES, 'ANN']));
    });
    const map = mapOf(fields);
    for (let count = 0; count < 20; count++) {
      const text = randomText(random, [...VALUES, ...PHONES, ...NOISE, 'ann lee', 'ÉTÉ', 'οδοσ']);
      // Shown when the comparison fails, since the drawn text and values can't be seen otherwise.
      const shown = JSON.stringify({ text, values: fields.map((it) => [it.piiType, it.value]) });
      assert.equal(map.redact(text), redactPlainly(text, extractPiiFromFields(fields)), shown);
    }
  }
});

test('what is written as in the profile comes back as it was', () => {
  const random = randomSource();
  for (let round = 0; round < 300; round++) {
    const texts = VALUES.filter(() => random(2) === 0).map((value, index) => field(`Field ${index}`, 'name', value));
    const map = mapOf([...texts, phone, city]);
    for (const alone of [...VALUES, '+1 212 555 0142', '212 555 0142', ' 212 555 0142 ', 'Berlin']) {
      assert.equal(map.restore(map.redact(alone)), alone);
    }
    for (let count = 0; count < 20; count++) {
      // Only spellings that restore can give back exactly are drawn. Line breaks and double spaces
      // are left out, because a value written with them returns with the single space of the
      // profile.
      const text = randomText(random, [...VALUES, ...NOISE, '+1 212 555 0142', 'Berlin'], ONE_SPACE);
      assert.equal(map.restore(map.redact(text)), text);
    }
  }
});

test('long values in thousands of different characters are told apart at their ends', () => {
  const beginning = String.fromCharCode(...Array.from({ length: 100 }, (_, index) => 0x4e00 + index));
  // The values have their first 100 characters in common and differ in the last alone. The shared
  // beginning is no value, so at the end of the text it must stay.
  const values = Array.from({ length: 200 }, (_, index) => `${beginning}${String.fromCharCode(0x5e00 + index)}`);
  const map = mapOf(values.map((value, index) => field(`Field ${index}`, 'sensitive', value)));
  const redacted = values.map((_, index) => `__PII_FIELD_${index}__`);
  assert.equal(map.redact(`${values.join(' ')} ${beginning}`), `${redacted.join(' ')} ${beginning}`);
});

/** One entry after the other over the whole text, in which a single character stands for each placeholder. */
function redactPlainly(text: string, entries: PiiEntry[]): string {
  // The same shortcut as in PiiMap, for a text that is one value and nothing else. The model has
  // none of the filters and extra spellings of buildFromFields, so a value that depends on them
  // can't be added to the random parts without teaching it here.
  const same = entries.find((it) => it.original === text.trim());
  if (same) return text.replace(same.original, same.replacement);
  const tokens: string[] = [];
  // push returns the new length, so the first token gets U+E000, the next U+E001. These characters
  // are neither letters nor digits: later passes see a word boundary beside them and can't match
  // inside a placeholder.
  const mark = (token: string) => String.fromCharCode(0xe000 + tokens.push(token) - 1);
  let result = text.replace(/__PII_\w+?__/g, mark);
  // What makes a number beside it part of a name: an underscore or a placeholder that was in the
  // text from the start. When '_' is itself a value, its marks are added below, so that hiding it
  // does not change how its neighbours are read.
  const names = ['_', ...tokens.map((_, index) => String.fromCharCode(0xe000 + index))];
  // The sort is stable, so of values with equal length the one from the earlier field still goes
  // first.
  const ordered = entries.toSorted((a, b) => b.original.length - a.original.length);
  for (const [index, { original, replacement, piiType }] of ordered.entries()) {
    const shorter = ordered.slice(index + 1).filter((it) => it.piiType === 'PHONE');
    // Before a value no letter or digit of any script may stand, after it only Latin letters
    // without accents and digits are ruled out. So 'éAnn' stays, while 'Anné' loses its first
    // three letters.
    const word = new RegExp(`(?<![\\p{L}\\d])${RegExp.escape(original)}(?![a-z0-9])`, 'giu');
    result = result.replace(word, () => {
      const marked = mark(replacement);
      if (original === '_') names.push(marked);
      return marked;
    });
    const wanted = original.replace(/\D/g, '');
    if (piiType !== 'PHONE' || wanted.length < 7) continue;
    result = result.replace(/\+?\d[\d\s().-]{5,}\d/g, (run, at, all) => {
      // At the ends of the text a neighbour is undefined, and the joined result then holds neither
      // an underscore nor a mark, so such a number passes.
      if (/[_\ue000-\uf8ff]/.test(all[at - 1] + all[at + run.length])) return run;
      const before = all.slice(0, at + run.length).toLowerCase();
      const isEnd = (it: PiiEntry) => it.original.length > run.length && before.endsWith(it.original.toLowerCase());
      // A longer stored phone that is still to come and ends here, such as one with words before
      // its digits, gets the run as a whole instead of losing its end.
      if (shorter.some(isEnd)) return run;
      const digits = run.replace(/\D/g, '');
      const isPhone = digits.length >= 7 && (isDialled(run, digits, wanted) || wanted.endsWith(digits));
      return isPhone ? mark(replacement) : run;
    });
  }
  const phones = ordered.filter((it) => it.piiType === 'PHONE' && it.original.replace(/\D/g, '').length >= 7);
  result = result.replace(/\+?\d(?:[\d\s().-]*\d)?/g, (run, at, all) => {
    return replaceAmongNumbers(run, [all[at - 1], all[at + run.length]], phones, names, mark);
  });
  for (const { original, replacement } of ordered.filter((it) => it.original.includes(' '))) {
    const words = original.split(' ').map(RegExp.escape).join('\\s+');
    result = result.replace(RegExp(`(?<![\\p{L}\\d])${words}(?![a-z0-9])`, 'giu'), (it) => {
      // Matches with single plain spaces were dealt with in the first pass. This one takes only
      // those with a line break, a tab or two spaces in a row.
      return /[^\S ]|\s\s/.test(it) ? mark(replacement) : it;
    });
  }
  return result.replace(/[\ue000-\uf8ff]/g, (it) => tokens[it.charCodeAt(0) - 0xe000]!);
}

/**
 * Tells whether only a dialling prefix stands before the wanted digits. For 2125550142, '+1 212
 * 555 0142' leaves '1' and counts, while '2024 212 555 0142' has no plus and leaves '2024', which
 * is neither zeros nor 00 with a country code. The wanted digits must not be empty, as that would
 * accept anything.
 */
function isDialled(run: string, digits: string, wanted: string): boolean {
  return (
    digits.endsWith(wanted) && (run[0] === '+' ? /^\d{0,4}$/ : /^0*$|^00\d{1,3}$/).test(digits.slice(0, -wanted.length))
  );
}

/** Of each end of a group of digits, the longest phone up to there. */
function replaceAmongNumbers(
  run: string,
  around: unknown[],
  phones: PiiEntry[],
  names: unknown[],
  mark: (token: string) => string,
): string {
  const all = [...run.matchAll(/\d+/g)].map((it) => ({ start: it.index, end: it.index + it[0].length }));
  for (const [last, { end }] of all.entries()) {
    // Starts are tried from the left, so the first hit for an end is the longest one.
    for (const { start, end: next } of all.slice(0, last + 1)) {
      const [digits, more] = [run.slice(start, end), run.slice(next, end)].map((it) => it.replace(/\D/g, ''));
      const phone = phones.find((it) => {
        // Leading zeros are dropped only while seven digits remain: '0171 5551234' is sought as
        // 1715551234.
        const wanted = it.original.replace(/\D/g, '').replace(/^0+(?=\d{7})/, '');
        // With more digits behind it, the number must be a whole phone with at most a prefix; the
        // slice begins one character earlier to see a plus. At the end of the run it is enough
        // that the digits end with the phone. As many digits behind it as the phone has itself
        // rule out a match.
        const isSame = more ? isDialled(run.slice(Math.max(0, start - 1)), digits!, wanted) : digits!.endsWith(wanted);
        return more!.length < wanted.length && (wanted.endsWith(digits!) || isSame);
      });
      if (digits!.length < 7 || !phone) continue;
      // The plus and up to four digits after it go with the phone. In '+1 (212) 555-0142' the
      // first group starts behind the plus, which would otherwise be left alone before the
      // placeholder.
      const hasCountry = run.startsWith('+') && run.slice(0, start).replace(/\D/g, '').length <= 4;
      const from = hasCountry ? 0 : start;
      const before = from > 0 ? run[from - 1] : around[0];
      const after = end < run.length ? run[end] : around[1];
      // What follows the phone is read anew, with the last digit before it as its neighbour, so a
      // second phone in the same run is found as well.
      const rest = replaceAmongNumbers(run.slice(end), [run[end - 1], around[1]], phones, names, mark);
      return (
        run.slice(0, from) +
        (names.includes(before) || names.includes(after) ? run.slice(from, end) : mark(phone.replacement)) +
        rest
      );
    }
  }
  return run;
}

const LENGTH = 1_000_000;
/**
 * Parts that begin a value, number or placeholder again and again, often without ending it, and so
 * tempt a search to start over from each place.
 */
const hostile = [
  'a',
  'a b ',
  'Ann ',
  '1',
  '1 ',
  '2125550142',
  '212 555 0142 ',
  '555-0142, ',
  '212/555-0142–',
  '+1 5550142 7/',
  '__PII_',
  '__PII_a',
  '__PII_FIRST_NAME__',
];
for (const part of hostile) {
  test(`a long text of ${JSON.stringify(part)} takes one pass`, () => {
    const sensitive = [`${'a b '.repeat(30)}c`, '1'.repeat(16)].map((it) => field(`Long ${it}`, 'sensitive', it));
    const map = mapOf([...names, phone, ...sensitive]);
    // A digit with half a million spaces behind it is an open number that may still go on, and
    // then the part fills the other half. repeat drops the fraction of a count that does not come
    // out even.
    const text = `1${' '.repeat(LENGTH / 2)}${part.repeat(LENGTH / 2 / part.length)}`;
    const start = performance.now();
    map.restore(map.redact(text));
    assert.ok(performance.now() - start < 20_000); // a second on a busy machine, hours if it read the text over and over
  });
}

function randomText(random: Random, parts: readonly string[], separators = SEPARATORS): string {
  return Array.from({ length: 1 + random(10) }, () => pick(random, parts) + pick(random, separators)).join('');
}

/**
 * The list must not be empty: a remainder by 0 is NaN, and the result would be undefined in spite
 * of its type.
 */
function pick<Value>(random: Random, values: readonly Value[]): Value {
  return values[random(values.length)]!;
}

/**
 * Gives a whole number from 0 to one less than the given bound.
 */
type Random = (below: number) => number;

/** The same numbers in every run. */
function randomSource(): Random {
  // The state must not start at 0, which would stay 0 for good. The products stay far below 2 **
  // 53 and so are exact. The first state is 48271, so random(8) gives 7 and the first round of
  // random texts has eight fields. One more draw anywhere shifts all later cases of that test.
  let state = 1;
  return (below) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % below;
  };
}
