import { createStore } from 'zustand/vanilla';
import type { UserProfile } from '../../src/shared/sdk/index.ts';
import { UiLogger } from '../app/ui-logger.ts';
import type { ProfileSectionId } from './profile-sections.ts';

const log = UiLogger('profile');

export const ProfileStore = createStore<{ profile: UserProfile | null }>(() => ({ profile: null }));

export const ProfileSaveState = createStore<'idle' | 'saving' | 'saved' | 'error'>(() => 'idle');

/** The section that the reader is at. */
export const ActiveProfileSection = createStore<ProfileSectionId>(() => 'personal');
export const setActiveProfileSection = (id: ProfileSectionId) => ActiveProfileSection.setState(id, true);

/** Each request is a new record, so that asking twice scrolls twice. */
export const ProfileScrollRequest = createStore<{ id: ProfileSectionId } | null>(() => null);
export const requestProfileScroll = (id: ProfileSectionId) => ProfileScrollRequest.setState({ id }, true);
export const clearProfileScrollRequest = () => ProfileScrollRequest.setState(null, true);

let generation = 0;

/** An answer counts only while this is what it was when its call began. */
export const profileGeneration = () => generation;

export function resetProfileStore(): void {
  generation += 1;
  log.debug('reset profile store');
  ProfileStore.setState({ profile: null });
  ProfileSaveState.setState('idle', true);
}
