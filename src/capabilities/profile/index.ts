export { PROFILE_CONNECTION, PROFILE_CONNECTOR } from './connector.ts';
export { deleteProfileData } from './delete-profile-data.ts';
