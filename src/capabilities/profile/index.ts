export { PROFILE_CONNECTION, PROFILE_CONNECTOR } from './connector.ts';
export { addressSuffixes } from './internal/address-suffixes.ts';
export { dialled, phoneParts } from './internal/dialled.ts';
export { install } from './internal/install.ts';
export { extractPiiFromFields } from './internal/pii-entries.ts';
export * as profileRepo from './internal/profile-repo.ts';
export { deleteProfileData, exportProfileData } from './internal/whole-profile.ts';
