/*
 * Frames the profile page and chooses between the editor, a failure and the loading text.
 * `useProfile` supplies the data and the callbacks, and the stores behind it are reset when the
 * view closes or gets another client.
 */
import '../styles/management.css';
import './profile.css';
import { useEffect, useRef } from 'react';
import type { AppClient } from '../../src/shared/sdk/client/app-client.ts';
import { catchLostFocus, Failure, Loading, MotionPage } from '../kit/index.ts';
import { ProfileEditor } from './profile-editor.tsx';
import { resetProfileStore } from './profile-stores.ts';
import { SaveIndicator } from './save-indicator.tsx';
import { useProfile } from './use-profile.ts';

/** The page of the built-in app Profile. */
export function ProfileAppView({ client }: { client: AppClient }) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: another client starts without a profile
  useEffect(() => resetProfileStore, [client]);
  const page = useRef<HTMLDivElement>(null);
  // The ref is already set when effects run, and the outer element stays mounted while the content
  // inside it is exchanged.
  useEffect(() => catchLostFocus(page.current!), []); // the buttons to try again go with the failure
  return (
    <div ref={page} className="view profile-view" tabIndex={-1}>
      <MotionPage className="profile">
        <ProfilePage client={client} />
      </MotionPage>
    </div>
  );
}

function ProfilePage({ client }: { client: AppClient }) {
  // A loaded profile wins over a failure, so the editor stays on screen with the user's changes.
  // The failure is compared with null, not tested for truth.
  const { profile, failure, load, edit, saveAgain } = useProfile(client);
  return (
    <>
      <header className="view-head view-head-row">
        <h1>Profile</h1>
        <SaveIndicator onRetry={saveAgain} />
      </header>
      {profile && <ProfileEditor profileId={profile.id} fields={profile.fields} onEdit={edit} />}
      {!profile && failure !== null && <Failure onRetry={load}>Couldn't load your profile: {failure}</Failure>}
      {!profile && failure === null && <Loading>Loading profile…</Loading>}
    </>
  );
}
