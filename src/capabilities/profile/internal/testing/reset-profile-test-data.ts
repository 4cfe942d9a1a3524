/*
 * Replaces whatever profile the database holds with an invented applicant, so that tests start
 * from known content. The fields are written as short tuples, which the reset expands into full
 * fields and hands to saveAllFields after it has emptied the tables and inserted the profile row.
 * All of it happens in one transaction, so a failed reset leaves the old profile in place. Ids and
 * times are constants, which makes the rows the same after every reset.
 */
import { type Connection, transaction } from '../../../../platform/db/index.ts';
import type { ProfileField } from '../../../../shared/sdk/index.ts';
import { saveAllFields } from '../profile-fields.ts';

/**
 * One field in short form. Its place in the list gives it both its id and its sort order. Without
 * details, the category and the options are stored as null.
 */
type SeedField = [
  label: string,
  fieldType: ProfileField['fieldType'],
  value: unknown,
  details?: Pick<ProfileField, 'piiType' | 'options'>,
];

/**
 * Always the same id. Edit versions are stored by profile id, so the count continues across
 * resets: a profile edited twice is still at version 2 after a reset. A test should read the
 * version and not expect 0.
 */
const PROFILE_ID = '1';
/**
 * Also the time of every field row, in place of the clock.
 */
const CREATED_AT = '2025-01-01T00:00:00Z';
/**
 * Lies in the past, so an edit made with the present time moves the profile forward to that time.
 */
const UPDATED_AT = '2025-01-15T12:00:00Z';

/** An applicant who does not exist. */
const FIELDS: readonly SeedField[] = [
  ['First Name', 'text', 'Avery', { piiType: 'name' }],
  ['Last Name', 'text', 'Lindgrove', { piiType: 'name' }],
  ['Email', 'text', 'avery.lindgrove@example.com', { piiType: 'email' }],
  ['Phone', 'phone', { countryCode: '+1', number: '(415) 555-0132' }, { piiType: 'phone' }],
  [
    'Address',
    'address',
    { city: 'Sacramento', state: 'CA', country: 'United States', postalCode: '95814' },
    { piiType: 'location' },
  ],
  ['LinkedIn URL', 'text', 'https://www.linkedin.com/in/avery-lindgrove-example', { piiType: 'url' }],
  ['GitHub URL', 'text', 'https://github.com/avery-lindgrove-example', { piiType: 'url' }],
  [
    'Education',
    'education',
    [
      {
        id: 'edu-1',
        school: 'Redwood Bay University',
        degree: 'B.S.',
        field: 'Computer Science',
        gpa: 3.72,
        startDate: '2018-08',
        endDate: '2022-05',
        coursework: 'Algorithms, Operating Systems, Databases, Machine Learning, Computer Networks',
      },
      {
        id: 'edu-2',
        school: 'Millbrook Community College',
        degree: 'A.A.',
        field: 'Mathematics',
        gpa: 3.85,
        startDate: '2016-08',
        endDate: '2018-05',
      },
    ],
    { piiType: 'school' },
  ],
  [
    'Experience',
    'experience',
    [
      {
        id: 'exp-1',
        company: 'Northlight Example Systems',
        title: 'Senior Software Engineer',
        startDate: '2024-01',
        endDate: null,
        bullets: [
          'Lead the backend of a scheduling service with three engineers',
          'Cut the median response time from 240 ms to 90 ms',
          'Moved nightly reports to a queue that survives restarts',
          'Introduced design reviews for every change of the public interface',
        ],
      },
      {
        id: 'exp-2',
        company: 'Tidepool Sample Software',
        title: 'Software Engineer',
        startDate: '2022-06',
        endDate: '2023-12',
        bullets: [
          'Built the import of customer files from eleven formats',
          'Wrote the search that support staff use every day',
          'Shared the on-call duty of the payment team',
        ],
      },
      {
        id: 'exp-3',
        company: 'Larkfield Demo Labs',
        title: 'Software Engineering Intern',
        startDate: '2021-06',
        endDate: '2021-09',
        bullets: ['Added offline drafts to the notes application', 'Wrote the first load tests of its server'],
      },
    ],
    { piiType: 'employer' },
  ],
  ['Work Authorization', 'select', 'US Citizen', among('US Citizen', 'Green Card', 'OPT', 'CPT', 'H-1B', 'Other')],
  ['Requires Sponsorship', 'boolean', 'false'],
  ['Earliest Start Date', 'date', '2026-03-15'],
  [
    'Gender',
    'select',
    'Prefer not to say',
    among('Male', 'Female', 'Non-binary', 'Prefer not to say', 'Decline to self-identify'),
  ],
  [
    'Race/Ethnicity',
    'select',
    'Prefer not to say',
    among(
      'Hispanic or Latino',
      'White (Not Hispanic or Latino)',
      'Black or African American',
      'Asian',
      'Native Hawaiian or Other Pacific Islander',
      'American Indian or Alaska Native',
      'Two or more races',
      'Decline to self-identify',
    ),
  ],
  [
    'Veteran Status',
    'select',
    'I am not a protected veteran',
    among(
      'I am not a protected veteran',
      'I am a protected veteran',
      'I choose not to self-identify',
      'Decline to self-identify',
    ),
  ],
  [
    'Disability',
    'select',
    'I do not wish to answer',
    among(
      'Yes, I have a disability',
      'No, I do not have a disability',
      "I don't wish to answer",
      'Decline to self-identify',
    ),
  ],
  ['Pronouns', 'text', 'they/them'],
  ['Name Pronunciation', 'text', 'AY-vuh-ree LIND-grohv'],
  ['Years of People Management Experience', 'select', '0-3', among('0-3', '3-5', '5-7', '7+')],
  [
    'Where I Heard About This Role',
    'text',
    "I found this role on LinkedIn, where it was shared from the company's engineering blog.",
  ],
  [
    'Team I Manage Description',
    'text',
    'I lead a small backend team of three engineers who own a scheduling service from design to operation.',
  ],
  [
    'AI/ML Experience',
    'text',
    'I have worked with machine learning for more than seven years, most recently with large language models.',
  ],
  [
    'AI Customer Tools Experience',
    'text',
    'I shipped a customer-support assistant that resolves 35% of requests and a smart-reply feature that agents accept 60% of the time.',
  ],
  ['Salary Expectation', 'text', '$180,000'],
  ['Portfolio URL', 'text', 'https://avery-lindgrove.example.com'],
  ['Preferred Work Location', 'select', 'Remote', among('Remote', 'Hybrid', 'Onsite')],
  ['Notice Period', 'text', '2 weeks'],
  [
    'Highest Education Level',
    'select',
    "Bachelor's Degree",
    among('High School Diploma', "Associate's Degree", "Bachelor's Degree", "Master's Degree", 'Doctorate'),
  ],
  ['Years of Experience', 'select', '3-5', among('0-2', '3-5', '6-10', '10+')],
  ['Willing to Relocate', 'boolean', 'true'],
  [
    'Cover Letter',
    'text',
    '[ZIVRA-TEST] I build dependable services and enjoy explaining them. This letter is synthetic test data and holds no real personal information.',
  ],
];

/** Gives the profile the same content at every reset. Its edit version and receipts go on. */
export function resetProfileTestData(db: Connection): void {
  transaction(db, () => {
    // Empties the tables completely, whatever the id of the profile was. The fields go before the
    // profile that they belong to. A table name cannot be a parameter of a statement, so it is put
    // into the text, which works here because the names are constants.
    for (const table of ['pii_entries', 'profile_fields', 'user_profiles']) db.exec(`DELETE FROM ${table}`);
    // Inserted directly and not through upsertProfile, which would raise the edit version at each
    // reset. The default resume is not set.
    db.prepare('INSERT INTO user_profiles (id, created_at, updated_at) VALUES (?, ?, ?)').run(
      PROFILE_ID,
      CREATED_AT,
      UPDATED_AT,
    );
    const fields = FIELDS.map(([label, fieldType, value, details], index) => {
      // Counts from 1 while the sort order counts from 0: 'Address', the fifth entry, gets the id
      // pf-5 and the sort order 4. An entry added in the middle moves the ids of all that follow,
      // so tests that name such ids would need a change. The ids inside education and experience
      // are written out and do not move.
      return { id: `pf-${index + 1}`, label, fieldType, value, ...details };
    });
    // Stores the fields as they are written above, without reconciling them. The next getProfile
    // gives those with a default's label the type, options and category of that default, so a test
    // may read other options than the list shows.
    saveAllFields(db, PROFILE_ID, fields, CREATED_AT);
  });
}

/**
 * Makes the last part of a tuple for a field with a choice of answers. It names no category, so
 * none is stored for such a field.
 */
function among(...options: string[]): Pick<ProfileField, 'options'> {
  return { options };
}
