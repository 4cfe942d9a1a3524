/*
 * Draws the section list in the app's navigation and turns a click into a scroll request. Field
 * data comes from `ProfileStore` and the current section from `ActiveProfileSection`. The click
 * does not scroll by itself: it leaves a request in a store, which `SectionBar` in the profile
 * editor carries out and clears.
 */
import './profile.css';
import { use } from 'react';
import { useStore } from 'zustand';
import { AppNavHeader, AppNavHideContext } from '../shell/app-nav.tsx';
import { useWideLayout } from '../shell/use-wide-layout.ts';
import { PROFILE_SECTIONS, sectionCompleteness } from './profile-sections.ts';
import { ActiveProfileSection, ProfileStore, requestProfileScroll } from './profile-stores.ts';

/** The navigation column beside the profile: its sections, and how much of each is filled. */
export function ProfileAppNav() {
  // Selects the fields alone, so other changes to the profile record do not draw the column again
  // while the list keeps its identity.
  const fields = useStore(ProfileStore, (it) => it.profile?.fields);
  const active = useStore(ActiveProfileSection);
  const isInDrawer = !useWideLayout();
  const close = use(AppNavHideContext);
  const counts = fields && sectionCompleteness(fields);
  // Other is listed once it has a field, so it is also absent while no profile is loaded. The rest
  // show without counts until then.
  const sections = PROFILE_SECTIONS.filter(({ id }) => id !== 'other' || counts?.get(id)?.total);
  return (
    <nav className="app-nav" aria-label="Profile">
      <AppNavHeader title="Profile" />
      <h2 className="rail-label">Sections</h2>
      <ul>
        {sections.map(({ id, label }) => {
          const count = counts?.get(id);
          return (
            <li key={id}>
              <button
                type="button"
                className="app-nav-item"
                aria-current={id === active ? 'location' : undefined}
                onClick={() => {
                  requestProfileScroll(id);
                  if (isInDrawer) close(); // it lies over the section
                }}
              >
                <span className="ellipsis">{label}</span>
                {count && (
                  <span>
                    {count.filled}/{count.total}
                  </span>
                )}
              </button>
            </li>
          );
        })}
      </ul>
    </nav>
  );
}
