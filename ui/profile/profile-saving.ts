import type { AppClient } from '../../src/shared/sdk/client/app-client.ts';
import type { UserProfile } from '../../src/shared/sdk/index.ts';
import { RegistryError } from '../../src/shared/sdk/registry-error.ts';
import { UiLogger } from '../app/ui-logger.ts';
import { reuseEqual } from '../bridge/reuse-equal.ts';
import { isProfileComplete } from '../shell/profile-completeness.ts';
import { setSidebarBadge } from '../shell/sidebar-badges.ts';
import { mergeChanges } from './merge-changes.ts';
import { ProfileSaveState, ProfileStore, profileGeneration } from './profile-stores.ts';

const log = UiLogger('profile');

/** The profile of one opened view. Where `draft` is another record than `stored`, it holds changes to save. */
interface Editing {
  generation: number;
  stored: UserProfile;
  draft: UserProfile;
  saving: Promise<UserProfile> | null;
}
let editing: Editing | null = null;

const isCurrent = ({ generation }: Pick<Editing, 'generation'>) => generation === profileGeneration();

/** Reads the profile, or what others have changed in it since. Null without one, or where it may not be read. */
export async function loadProfile({ cap }: AppClient): Promise<UserProfile | null> {
  const generation = profileGeneration();
  await editing?.saving?.catch(() => {}); // a view that has closed may still be saving
  try {
    const { profile } = await cap.call('profile.get', {});
    return take(profile, generation);
  } catch (error) {
    if (generation !== profileGeneration() || isRefusal(error)) return null;
    log.error('load profile failed:', messageOf(error));
    throw error;
  }
}

export async function createProfile({ cap }: AppClient): Promise<void> {
  const generation = profileGeneration();
  take(await cap.call('profile.ensure', {}), generation);
}

/**
 * Shows the changed profile at once and stores it, one save at a time: what changes during a save goes with the next.
 * Settles when nothing is left to save. After a failure the changes stay, and the next call takes them along.
 */
export function saveProfile(client: AppClient, changed: UserProfile): Promise<UserProfile> {
  const current = editing;
  if (!current || !isCurrent(current)) return Promise.resolve(changed);
  current.draft = changed;
  show(current);
  current.saving ??= saveAll(client, current).finally(() => {
    current.saving = null;
  });
  return current.saving;
}

/** Goes on for a view that has closed: its last changes are still the user's. */
async function saveAll({ cap }: AppClient, current: Editing): Promise<UserProfile> {
  const tell = (state: 'saving' | 'saved' | 'error') => isCurrent(current) && ProfileSaveState.setState(state, true);
  tell('saving');
  try {
    while (current.draft !== current.stored) await saveOnce(cap, current);
    tell('saved');
    return current.stored;
  } catch (error) {
    log.error('save profile failed:', messageOf(error));
    tell('error');
    throw error;
  }
}

async function saveOnce(cap: AppClient['cap'], current: Editing): Promise<void> {
  const { draft, stored } = current;
  try {
    const answer = await cap.call('profile.update', {
      profile: { ...draft, updatedAt: new Date().toISOString() },
      expectedVersion: stored.version,
      requestKey: crypto.randomUUID(),
    });
    rebase(current, draft, answer);
  } catch (error) {
    if (!(error instanceof RegistryError) || error.code !== 'invalid_args') throw error;
    const { profile } = await cap.call('profile.get', {});
    const hasChanged = profile?.id === stored.id && profile.version !== stored.version;
    if (!hasChanged) throw error; // it was refused for another reason
    log.info('the profile has changed, saving on top of it');
    rebase(current, stored, profile);
  }
  show(current);
}

/** Keeps what the user has changed since `before` on top of what is stored now. */
function rebase(current: Editing, before: UserProfile, stored: UserProfile): void {
  const { draft } = current;
  // What stays the same keeps its identity, so that its part of the page is not drawn again.
  current.stored = reuseEqual(draft, stored);
  current.draft = reuseEqual(current.stored, reuseEqual(draft, mergeChanges(before, draft, current.stored)));
}

function take(profile: UserProfile | null, generation: number): UserProfile | null {
  if (generation !== profileGeneration()) return null;
  if (!profile) return null;
  if (!editing || !isCurrent(editing) || editing.stored.id !== profile.id) {
    editing = { generation, stored: profile, draft: profile, saving: null };
  } else if (!editing.saving && profile.version >= editing.stored.version) {
    rebase(editing, editing.stored, profile);
  }
  show(editing);
  return editing.draft;
}

function show(current: Editing): void {
  if (!isCurrent(current)) return;
  ProfileStore.setState({ profile: current.draft });
  setSidebarBadge('profile', !isProfileComplete(current.draft));
}

function isRefusal(error: unknown): boolean {
  return error instanceof RegistryError && (error.code === 'unauthorized' || error.code === 'denied');
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
