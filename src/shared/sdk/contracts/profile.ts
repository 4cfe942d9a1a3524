/*
 * Sets the shapes of reading, creating and changing the user's profile. `profile.get` may answer
 * null, while `profile.ensure` takes no arguments and answers with a profile. `profile.update`
 * sends the whole profile, not a set of changes, with the version that the caller expects to
 * replace.
 */
import Type, { type Static } from 'typebox';
import { mutate, read } from '../contract.ts';
import { closed, integer, oneOf, orNull, RequestKey } from '../schemas.ts';

/**
 * `value` is of unknown type and is not checked against `fieldType` here, so readers must narrow
 * it themselves. `options` and `piiType` can be absent or null, and code has to accept both.
 */
export const ProfileField = closed({
  id: Type.String(),
  profileId: Type.String(),
  label: Type.String(),
  fieldType: oneOf('text', 'phone', 'address', 'select', 'boolean', 'date', 'education', 'experience'),
  value: Type.Unknown(),
  options: Type.Optional(orNull(Type.Array(Type.String()))),
  piiType: Type.Optional(
    orNull(
      oneOf('name', 'email', 'phone', 'location', 'school', 'employer', 'url', 'demographic', 'work_auth', 'sensitive'),
    ),
  ),
  sortOrder: Type.Number(),
});
export type ProfileField = Static<typeof ProfileField>;

/** The user's personal facts. Its times are date-time texts, unlike those of other records. */
export const UserProfile = closed({
  id: Type.String(),
  fields: Type.Array(ProfileField),
  createdAt: Type.String(),
  updatedAt: Type.String(),
  defaultResumeMarkdown: Type.Optional(orNull(Type.String())),
  defaultResumeUpdatedAt: Type.Optional(orNull(Type.String())),
  version: integer(0),
});
export type UserProfile = Static<typeof UserProfile>;

export const profileContracts = {
  'profile.get': read(closed({}), closed({ profile: orNull(UserProfile) })),
  'profile.ensure': mutate(closed({}), UserProfile),
  'profile.update': mutate(
    closed({ profile: UserProfile, expectedVersion: integer(0), requestKey: RequestKey }),
    UserProfile,
  ),
};
