import type { ProfileField } from '../../../shared/sdk/index.ts';

export type DefaultField = Pick<ProfileField, 'label' | 'fieldType' | 'value'> & {
  piiType: Exclude<ProfileField['piiType'], undefined>;
  options: readonly string[] | null;
};

export const DECLINE_TO_ANSWER = "I don't wish to answer";

/** Earlier ways to decline, in lower case. */
export const LEGACY_DECLINE_PHRASES: readonly string[] = [
  'prefer not to say',
  'decline to self-identify',
  'decline to state',
  'i choose not to self-identify',
  "i don't wish to self-identify",
  'i do not want to answer',
  'i prefer not to answer',
  'i prefer not to disclose',
  'i do not wish to disclose',
];

export const DEMOGRAPHIC_LABELS: readonly string[] = ['Gender', 'Race/Ethnicity', 'Veteran Status', 'Disability'];

/** The fields of a new profile, in their order. Forms are filled by these labels. */
export const DEFAULT_FIELDS: readonly DefaultField[] = [
  text('First Name', 'name'),
  text('Last Name', 'name'),
  text('Email', 'email'),
  field('Phone', 'phone', 'phone', { countryCode: '', number: '' }),
  field('Address', 'address', 'location', { city: '', state: '', country: '', postalCode: '' }),
  text('LinkedIn URL', 'url'),
  text('GitHub URL', 'url'),
  field('Education', 'education', 'school', []),
  field('Experience', 'experience', 'employer', []),
  select('Work Authorization', 'work_auth', ['US Citizen', 'Green Card', 'OPT', 'CPT', 'H-1B', 'Other']),
  field('Requires Sponsorship', 'boolean', 'work_auth', 'false'),
  field('Earliest Start Date', 'date', null, ''),
  select('Gender', 'demographic', ['Male', 'Female', 'Non-binary', 'Prefer to self-describe', DECLINE_TO_ANSWER]),
  select('Race/Ethnicity', 'demographic', [
    'American Indian or Alaska Native',
    'Asian',
    'Black or African American',
    'Hispanic or Latino',
    'Native Hawaiian or Other Pacific Islander',
    'White',
    'Two or more races',
    DECLINE_TO_ANSWER,
  ]),
  select('Veteran Status', 'demographic', [
    'I am not a protected veteran',
    'I identify as one or more of the protected veteran categories',
    DECLINE_TO_ANSWER,
  ]),
  select('Disability', 'demographic', [
    'Yes, I have a disability (or previously had one)',
    "No, I don't have a disability",
    DECLINE_TO_ANSWER,
  ]),
  text('Pronouns'),
  text('Name Pronunciation'),
  select('Years of People Management Experience', null, ['0-3', '3-5', '5-7', '7+']),
  text('Where I Heard About This Role'),
  text('Team I Manage Description'),
  text('AI/ML Experience'),
  text('AI Customer Tools Experience'),
];

function text(label: string, piiType: DefaultField['piiType'] = null): DefaultField {
  return field(label, 'text', piiType, '');
}

function select(label: string, piiType: DefaultField['piiType'], options: readonly string[]): DefaultField {
  return { ...field(label, 'select', piiType, ''), options };
}

function field(
  label: string,
  fieldType: DefaultField['fieldType'],
  piiType: DefaultField['piiType'],
  value: unknown,
): DefaultField {
  return { label, fieldType, value, options: null, piiType };
}
