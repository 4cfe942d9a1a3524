/*
 * Checks which lines the preview gives for the fields of a section, and which category a label
 * suggests. The preview cases take the same path as the component: the fields are grouped, tokens
 * are worked out over the whole list, and both go to `redactionPreviewLines`. The lines are then
 * flattened to texts, so an expected list shows directly whether a token or the value stands
 * there.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProfileField } from '../../src/shared/sdk/index.ts';
import { guessPiiType } from './guess-pii-type.ts';
import { groupFieldsBySection, isSentUnlikeSaid, type ProfileSectionId } from './profile-sections.ts';
import { placeholderTokens } from './profile-texts.ts';
import { redactionPreviewLines } from './redaction-preview-lines.ts';

const field = (label: string, value: unknown, rest: Partial<ProfileField> = {}): ProfileField => {
  return { id: label, profileId: '1', label, fieldType: 'text', value, sortOrder: 0, ...rest };
};

/** As the preview shows them to the user who looks at what the model sees. */
function linesOf(section: ProfileSectionId, ...fields: ProfileField[]): string[] {
  const lines = redactionPreviewLines(section, groupFieldsBySection(fields), placeholderTokens(fields));
  return lines.map((line) => `${line.key}: ${line.kind === 'token' ? line.token : line.value}`);
}

test('the names of schools and employers are only hidden in a field with a category', () => {
  // The second school is empty on purpose: it has no name and no degree to show, yet still gives a
  // dates line, because a missing end reads as `Present`.
  const schools = [{ school: 'Elm College', degree: 'BA', field: 'Art', startDate: '2018-08', endDate: '' }, {}];
  const rest = ['education.0.degree: BA, Art', 'education.0.dates: 2018-08 – Present', 'education.1.dates: Present'];
  const hidden = field('Education', schools, { fieldType: 'education', piiType: 'school' });
  assert.deepEqual(linesOf('education', hidden), ['education.0.school: [SCHOOL_1]', ...rest]);
  assert.deepEqual(linesOf('education', { ...hidden, piiType: null }), ['education.0.school: Elm College', ...rest]);

  const jobs = field('Work', [{ title: 'Cook', company: 'Inn' }], { fieldType: 'experience' });
  const lines = ['experience.0.title: Cook', 'experience.0.company: Inn', 'experience.0.dates: Present'];
  assert.deepEqual(linesOf('experience', jobs), lines);
});

test('other fields are sent as a token, as they are or as yes and no', () => {
  const isPrivate = { piiType: 'work_auth' } as const;
  // The start date has no value and therefore no line. `Security Clearance` has no category, so
  // its value stays as it is, although the same label would give a token within `work_auth`. The
  // text `'false'` must come out as a no.
  const fields = [
    field('Visa Type', 'H-1B', isPrivate),
    field('Requires Sponsorship', 'false', { ...isPrivate, fieldType: 'boolean' }),
    field('Earliest  Start Date', ''),
    field('Security Clearance', 'none'),
  ];
  const lines = ['visa_type: [VISA_1]', 'requires_sponsorship: false', 'security_clearance: none'];
  assert.deepEqual(linesOf('work_auth', ...fields), lines);
});

test('a label suggests what its field tells about the user', () => {
  // `Language` and `Storage capacity` contain "age" and "city" only inside longer words, which
  // must not suggest a category, while `Age` and `Home city` must.
  const suggestions = {
    'Company Name': 'employer',
    Username: 'name',
    Mobile: 'phone',
    'Home city': 'location',
    Age: 'demographic',
    'Passport number': 'sensitive',
    Language: null,
    'Storage capacity': null,
    'Shoe size': null,
  };
  for (const [label, category] of Object.entries(suggestions)) assert.equal(guessPiiType(label), category, label);
});

test('no label of the section with demographic answers leaves its field without a category', () => {
  // `field` sets no category here, so the first check is about a field with a value but no
  // category, and the second asks that its label alone suggests one.
  const labels = ['Gender', 'Race/Ethnicity', 'Ethnicity', 'Veteran', 'Disability status', 'LGBTQIA', 'LGBTQIA+'];
  for (const label of labels) {
    assert.ok(isSentUnlikeSaid(field(label, 'x')), label);
    assert.equal(guessPiiType(label), 'demographic', label);
  }
});
