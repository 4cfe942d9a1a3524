/*
 * Checks which option of a list answers a value, and that nothing is picked where options merely
 * resemble it. Two tables, one of named cases and one of personal answers, become a test for each
 * row and go through `pickComboboxOption`. A row with `picked: null` matters as much as the
 * others, since it holds the matcher back from a guess. The last test covers `pickByDiallingCode`,
 * which needs the applicant's country as a third input. The functions work on plain strings, so no
 * page is opened and no state passes between tests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pickByDiallingCode, pickComboboxOption } from './option-matching.ts';

const YES_NO = ['Yes', 'No'];
/**
 * Its first word is "no", so it answers "No" as long as no second sentence begins that way. "Not
 * sure" does not compete, because its first word is "not".
 */
const EXPLAIN = 'No, I need a permit to work here';
const GENDERS = ['Female', 'Male', 'Decline To Self Identify'];
/**
 * The second is contained in the first. For "Hispanic or Latino" the matcher looks at what stands
 * before these words: "not " in the first option denies them, so the second is left as the one
 * match.
 */
const ETHNICITY = ['Not Hispanic or Latino', 'Hispanic or Latino of any race'];
/**
 * Two countries share +1, and the code of the Bahamas is read as 1242. The digits of "+1" do not
 * begin with 1242, so that leaves Canada and the United States.
 */
const CODES = ['Canada +1', 'Peru +51', 'United States +1', 'Bahamas +1 242'];

/**
 * The hours from 13 on mark a list as one of 24 hours. The first three still hold 20:00, so "10:00
 * PM" needs 22:00 there and gets null. The first two show neither a late hour nor AM or PM, so the
 * text "10:00" within the value is enough.
 */
const HOURS = ['8:00', '10:00', '20:00', '22:00'];

/**
 * `field` matters where its label asks for a school or an employer: then an option has to be a
 * whole name, and "Delta" is refused for "Delta Dental". Without it, shared words can do, as when
 * "LinkedIn" answers "LinkedIn job post".
 */
const cases: { name: string; field?: string; value: string; options: string[]; picked: string | null }[] = [
  { name: 'an evening among 24 hours', value: '10:00 PM', options: HOURS, picked: '22:00' },
  { name: 'no other time of the day', value: '10:00 PM', options: HOURS.slice(0, 3), picked: null },
  { name: 'an evening among the hours of both halves', value: '20:00', options: ['8 AM', '8 PM'], picked: '8 PM' },
  {
    name: 'a time with a note',
    value: '6:30 PM',
    options: ['6:30 PM (2 left)', '7:00 PM'],
    picked: '6:30 PM (2 left)',
  },
  { name: 'neither of two halves', value: '7:00', options: ['7:00 AM', '7:00 PM'], picked: null },
  { name: 'an hour beside a list of both halves', value: '10:00 PM', options: HOURS.slice(0, 2), picked: '10:00' },
  { name: 'the option itself, as the page writes it', value: 'male', options: [...GENDERS, ' Male '], picked: 'Male' },
  { name: 'a sentence that begins with the word', value: 'No', options: ['Not sure', EXPLAIN], picked: EXPLAIN },
  { name: 'neither of two sentences', value: 'No', options: ['Yes', 'No, I am a citizen', EXPLAIN], picked: null },
  { name: 'neither of two for a switch', value: 'true', options: ['Yes, now', 'Yes, later', 'No'], picked: null },
  { name: 'No and not "No answer"', value: 'No', options: ['No answer', EXPLAIN], picked: EXPLAIN },
  { name: 'Yes for a switch', value: 'true', options: YES_NO, picked: 'Yes' },
  { name: 'No for a switch', value: '0', options: YES_NO, picked: 'No' },
  { name: 'nothing for a switch without Yes', value: 'true', options: ['It is true', 'No'], picked: null },
  { name: 'a way to decline', value: 'I do not wish to answer', options: GENDERS, picked: 'Decline To Self Identify' },
  { name: 'no answer instead of declining', value: 'Prefer not to say', options: ['Female', 'Male'], picked: null },
  { name: 'no word inside another', value: 'Asian', options: ['Caucasian', 'Other'], picked: null },
  { name: 'no denial', value: 'Hispanic or Latino', options: ETHNICITY, picked: ETHNICITY[1]! },
  { name: 'no opposite', value: 'I am not a veteran', options: ['Veteran', 'Other'], picked: null },
  {
    name: 'a denial that is the value',
    value: 'I am not a veteran',
    options: ['No, I am not a veteran'],
    picked: 'No, I am not a veteran',
  },
  {
    name: 'no level of another language',
    value: 'German (native), English (fluent)',
    options: ['Basic', 'Fluent', 'Native'],
    picked: null,
  },
  { name: 'no more than the value', value: '90 days', options: ['30-60 days', 'Over 90 days'], picked: null },
  { name: 'no less than it', value: '3 Monate', options: ['1 Monat', 'weniger als 3 Monate'], picked: null },
  {
    name: 'the country in an address',
    value: '1 Main Street, Lima, Peru',
    options: ['Chile', 'Peru', 'A country that is longer'],
    picked: 'Peru',
  },
  {
    name: 'a country before more of its name',
    value: 'Austin, Texas, United States of America',
    options: ['United Kingdom', 'United States'],
    picked: 'United States',
  },
  {
    name: 'no employer within the name of another',
    field: 'Current company',
    value: 'Delta Dental',
    options: ['Apple', 'Delta'],
    picked: null,
  },
  {
    name: 'no school within the name of another',
    field: 'School or University',
    value: 'George Washington University',
    options: ['Washington University', 'Other'],
    picked: null,
  },
  {
    name: 'no school with a similar name',
    field: 'Universität',
    value: 'University of Michigan-Dearborn',
    options: ['University of Michigan', 'Other'],
    picked: null,
  },
  { name: 'what a sentence says', value: 'I am a US citizen', options: ['US citizen', 'Other'], picked: 'US citizen' },
  { name: 'the year of a date', value: '1990-05-17', options: ['1989', '1990'], picked: '1990' },
  {
    name: 'a degree without its subject',
    value: "Bachelor's Degree in Physics",
    options: ["Bachelor's", "Master's"],
    picked: "Bachelor's",
  },
  {
    name: 'a school without its article and letters',
    field: 'School',
    value: 'The Ohio State University (OSU)',
    options: ['Ohio State University', 'Other'],
    picked: 'Ohio State University',
  },
  {
    name: 'an employer without its legal form',
    field: 'Employer',
    value: 'Google LLC',
    options: ['Google', 'Other'],
    picked: 'Google',
  },
  {
    name: 'an answer with more words, also about a company',
    field: 'How did you hear about our company?',
    value: 'LinkedIn job post',
    options: ['Indeed', 'LinkedIn'],
    picked: 'LinkedIn',
  },
  {
    name: 'no short option for a sentence',
    value: `I would like to ${'work and '.repeat(8)}no more`,
    options: YES_NO,
    picked: null,
  },
  { name: 'a country by its name', value: 'united states', options: CODES, picked: 'United States +1' },
  { name: 'no country by a code that several have', value: '+1', options: CODES, picked: null },
  { name: 'nothing where nothing is offered', value: 'No', options: ['No options', 'Loading…', '—'], picked: null },
];

/** What a profile says of a person goes to forms unseen by the model, so that nobody can put it in other words. */
const PERSONAL: [value: string, options: string[], picked: string | null][] = [
  ['Female', ['Man', 'Woman', 'Non-binary'], 'Woman'],
  ['Black or African American', ['White', 'Black / African American', 'Asian'], 'Black / African American'],
  ['Black or African American', ['Asian', 'Black', 'White'], 'Black'],
  ["I don't wish to answer", ['Yes', 'I don’t want to answer'], 'I don’t want to answer'],
  ["No, I don't have a disability", ['Yes, I have one now', 'No, I do not have one'], 'No, I do not have one'],
  ['I am not a protected veteran', ['I am a veteran, but not a protected veteran', 'I am not a veteran'], null],
  [
    'I identify as one or more of the protected veteran categories',
    ['I decline to say if I am a protected veteran', 'I identify as one or more of the classes of protected veterans'],
    'I identify as one or more of the classes of protected veterans',
  ],
  ['The Netherlands', ['Belgium', 'Netherlands'], 'Netherlands'],
  ["2 weeks' notice", ['1 week', '2 weeks'], '2 weeks'],
  ['High School Diploma', ['High School', "Bachelor's"], 'High School'],
  ['1 year', ['Less than 1 year', '2 years'], null],
  ['Asian', ['East Asian', 'South Asian', 'Southeast Asian', 'White'], null],
  ['White', ['White British', 'White Irish'], null],
  ['White', ['White (Hispanic)', 'White (Not Hispanic)'], null],
  ['High School', ['High School (not completed)', 'High School Diploma'], null],
  ['Male', ['Male (he/him)', 'Transgender male'], 'Male (he/him)'],
  ['Virginia', ['VA - Virginia', 'WV - West Virginia'], 'VA - Virginia'],
  ['United States', ['United States (US) Minor Outlying Islands', 'United States (US)'], 'United States (US)'],
  ['Asian', ['South Asian', 'Asian', 'White'], 'Asian'],
  ['Asian', ['Asian (Not Hispanic or Latino)', 'White (Not Hispanic or Latino)'], 'Asian (Not Hispanic or Latino)'],
];
// These rows give no label, so the stricter rule for names of schools and employers is not in
// play.
for (const [value, options, picked] of PERSONAL) {
  // The title needs the options too, as a value such as "Asian" stands in several rows with
  // different results.
  test(`answers ${JSON.stringify(options)} for "${value}"`, () => {
    // What comes back is the option as the page spells it, not the folded text that was compared:
    // "Female" gives "Woman".
    assert.equal(pickComboboxOption(options, value), picked);
  });
}

for (const { name, field, value, options, picked } of cases) {
  // An absent `field` arrives as undefined and becomes the empty default label.
  test(`picks ${name}`, () => assert.equal(pickComboboxOption(options, value, field), picked));
}

test('a dialling code is that of the applicant where several countries share it', () => {
  const pick = (number: string, country?: string) => pickByDiallingCode(number, CODES, country);
  // Canada and the United States both fit the code, and "US" is matched to the option's country by
  // its place name.
  assert.equal(pick('+1', 'US'), 'United States +1');
  assert.equal(pick('+1 555 0100', 'Canada'), 'Canada +1');
  // Without a plus sign the digits tell nothing about the country, so each option stays in and the
  // country alone decides.
  assert.equal(pick('555 0100', 'Peru'), 'Peru +51');
  // A code that fits one option wins over the applicant's country, which is looked up among the
  // fitting options and is not there.
  assert.equal(pick('+51', 'Canada'), 'Peru +51');
  // Null has two causes here: +1 fits two options with no country to decide, and +44 fits none.
  assert.deepEqual([pick('+1'), pick('+44', 'Canada')], [null, null]);
});
