/*
 * Draws the body of the profile page from one list of fields, grouped into section cards. Changes
 * leave through `onEdit` as functions from the old list to the new one, so this component keeps no
 * copy of the fields; its own state is just which dialog is open. `SectionBar` follows the section
 * in view and carries out scroll requests that come from the navigation column. The cards and the
 * bar share the same computed sections, so their counts agree.
 */
import { CircleAlert, Plus, ShieldCheck } from 'lucide-react';
import { Fragment, memo, type ReactNode, use, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { useStore } from 'zustand';
import type { ProfileField } from '../../src/shared/sdk/index.ts';
import { UiLogger } from '../app/ui-logger.ts';
import { ConfirmDialog, SegmentedControl, useReducedMotion } from '../kit/index.ts';
import { ViewActiveContext } from '../kit/view-active.ts';
import { missingRequiredFields } from '../shell/profile-completeness.ts';
import { AddFieldDialog } from './add-field-dialog.tsx';
import { IdentityCard } from './identity-card.tsx';
import { ProfileFieldEditor } from './profile-field-editor.tsx';
import { ProfileSectionCard } from './profile-section-card.tsx';
import {
  groupFieldsBySection,
  isFieldFilled,
  PROFILE_SECTIONS,
  type ProfileSection,
  SECTION_ICONS,
} from './profile-sections.ts';
import { ActiveProfileSection, clearProfileScrollRequest, ProfileScrollRequest } from './profile-stores.ts';
import { placeholderTokens } from './profile-texts.ts';
import { type PreviewView, RedactionPreview } from './redaction-preview.tsx';
import { scrollToProfileSection, sectionAnchor, useSectionInView } from './section-scrolling.ts';

const log = UiLogger('profile');

/** What the user sees of one section. */
interface ShownSection extends ProfileSection {
  /**
   * Ordered by `sortOrder`, as `groupFieldsBySection` leaves them.
   */
  fields: ProfileField[];
  filled: number;
}

/** The page body for one profile. `onEdit` is given what the user does to its fields. */
export const ProfileEditor = memo(function ProfileEditor({
  profileId,
  fields,
  onEdit,
}: {
  profileId: string;
  fields: ProfileField[];
  /**
   * Takes a function instead of a finished list, so that an edit applies to the fields as they are
   * when it runs and not to those of the last drawing. It should keep its identity between
   * drawings, or the memoized rows lose their use.
   */
  onEdit(edit: (fields: ProfileField[]) => ProfileField[]): void;
}) {
  const [isAdding, setAdding] = useState(false);
  // The id of the field whose deletion awaits confirmation; null while the dialog is closed.
  const [deleting, setDeleting] = useState<string | null>(null);
  // Computed over the whole list and looked up by field id. A field without an entry gets no token
  // in its row.
  const tokens = useMemo(() => placeholderTokens(fields), [fields]);
  const sections = useMemo(() => shownSections(fields), [fields]);
  // Holds labels, not ids: the notice prints them, and a row is marked when its own label is among
  // them, so two fields with the same label are marked together.
  const missing = missingRequiredFields({ fields });
  // Kept stable so that a keystroke in one field does not redraw the rest: the memoized
  // `ProfileFieldEditor` compares its props, and a new function here would differ for every row.
  // The other props of a row are its field, a string, a boolean and a state setter, which stay
  // equal for rows that did not change.
  const onChange = useCallback(
    (field: ProfileField) => {
      log.debug(`field changed: ${field.label} (${field.fieldType})`);
      onEdit((all) => all.map((it) => (it.id === field.id ? field : it)));
    },
    [onEdit],
  );
  // Undefined when nothing is being deleted, and also when the field disappears while the dialog
  // is open, for example because a newer profile was merged in. The dialog then falls back to
  // "this field".
  const doomed = fields.find((it) => it.id === deleting);

  function add(field: ProfileField) {
    log.info(`field added: ${field.label} (${field.fieldType})`);
    // Puts the new field after all others, which also makes it the last of its section. Orders 3
    // and 7 give 1 + 7 = 8. The leading 0 covers an empty list, where `Math.max` without arguments
    // would be -Infinity; the first field gets 1.
    onEdit((all) => [...all, { ...field, sortOrder: 1 + Math.max(0, ...all.map((it) => it.sortOrder)) }]);
    setAdding(false);
  }

  function remove() {
    log.info(`field deleted: ${doomed?.label} (${doomed?.fieldType})`);
    // Matches by id, so it leaves the other fields alone if the field has gone in the meantime. It
    // must read `deleting` before the next line closes the dialog.
    onEdit((all) => all.filter((it) => it.id !== deleting));
    setDeleting(null);
  }

  return (
    <>
      <IdentityCard fields={fields} />
      {missing.length > 0 && (
        <p className="notice tone-amber">
          <CircleAlert aria-hidden />
          <span>
            <b>Complete your profile to start applying</b> Missing: {missing.join(', ')}
          </span>
        </p>
      )}
      <TokenPanel fields={fields} />
      <SectionBar sections={sections} />
      {sections.map(({ id: sectionId, label, icon, subtitle, fields: own, filled }) => (
        <Fragment key={sectionId}>
          <ProfileSectionCard
            anchorId={sectionAnchor(sectionId)}
            icon={SECTION_ICONS[icon]}
            title={label}
            subtitle={subtitle}
            filled={filled}
            total={own.length}
          >
            {own.length === 0 && (
              <p className="small muted">No fields in this section yet — use “Add Field” below to add one.</p>
            )}
            <div className="field-rows">
              {own.map((field) => (
                <ProfileFieldEditor
                  key={field.id}
                  field={field}
                  token={tokens.get(field.id)}
                  missing={missing.includes(field.label)}
                  onChange={onChange}
                  onDelete={setDeleting}
                />
              ))}
            </div>
          </ProfileSectionCard>
          {sectionId === 'links' && (
            <ProfileNote>
              All EEO answers below are <b>fully redacted</b> — they only ever leave your device when an application
              form explicitly asks for them, and are never sent to the LLM for matching, ranking, or cover-letter
              writing.
            </ProfileNote>
          )}
        </Fragment>
      ))}
      <button type="button" className="add-field" onClick={() => setAdding(true)}>
        <Plus aria-hidden />
        Add Field
      </button>
      {isAdding && <AddFieldDialog profileId={profileId} onSubmit={add} onCancel={() => setAdding(false)} />}
      {deleting !== null && (
        <ConfirmDialog
          title="Delete field?"
          message={`"${doomed?.label ?? 'this field'}" will be removed from your profile. This can't be undone.`}
          confirmLabel="Delete"
          destructive
          onconfirm={remove}
          oncancel={() => setDeleting(null)}
        />
      )}
    </>
  );
});

/** The last one only where it has fields. */
function shownSections(fields: ProfileField[]): ShownSection[] {
  // Grouping returns an entry for each known section, so cards without fields can still be drawn
  // with their hint. The fallback to an empty list satisfies the type of `Map.get`.
  const grouped = groupFieldsBySection(fields);
  const sections = PROFILE_SECTIONS.map((section) => {
    const own = grouped.get(section.id) ?? [];
    return { ...section, fields: own, filled: own.filter(isFieldFilled).length };
  });
  // Other has no purpose without fields, while the remaining sections stay visible to show what
  // could be filled in.
  return sections.filter((it) => it.id !== 'other' || it.fields.length > 0);
}

function TokenPanel({ fields }: { fields: ProfileField[] }) {
  // Opens with the tokens, not the real values; the choice is local and is lost when the panel
  // unmounts.
  const [view, setView] = useState<PreviewView>('model');
  return (
    <section className="card tokens">
      <header>
        <p>
          Tokens are how Zivra talks to the LLM. Your real values get swapped in locally before submit — they never
          leave your device.
        </p>
        <SegmentedControl<PreviewView>
          aria-label="Redaction preview"
          name="redaction-preview"
          value={view}
          options={[
            { value: 'values', label: 'Your values' },
            { value: 'model', label: 'What the model sees' },
          ]}
          onChange={setView}
        />
      </header>
      <RedactionPreview fields={fields} view={view} />
    </section>
  );
}

/** Leads to the sections, and says how much of each is filled. */
function SectionBar({ sections }: { sections: ShownSection[] }) {
  const bar = useRef<HTMLElement>(null);
  const isReducedMotion = useReducedMotion();
  const active = useStore(ActiveProfileSection);
  const request = useStore(ProfileScrollRequest);
  // Watches which section is in view, and is told whether this view is the active one.
  useSectionInView(bar, use(ViewActiveContext));
  // Carries out a request left by the navigation column. As an effect it runs after the cards are
  // in the page, so a request made earlier still finds its section. Clearing it afterwards
  // matters: otherwise a change of the motion setting, which is also a dependency, would scroll
  // again to the old target.
  useEffect(() => {
    if (!request) return;
    scrollToProfileSection(request.id, isReducedMotion);
    clearProfileScrollRequest();
  }, [request, isReducedMotion]);

  // Buttons here scroll directly, without a request. A count is green when it is full and not
  // empty: 3/3 is green, while 2/3 and 0/0 are amber.
  return (
    <nav ref={bar} className="section-bar" aria-label="Profile sections">
      {sections.map(({ id, label, filled, fields }) => (
        <button
          key={id}
          type="button"
          aria-current={id === active ? 'location' : undefined}
          onClick={() => scrollToProfileSection(id, isReducedMotion)}
        >
          {label}{' '}
          <span className={fields.length > 0 && filled === fields.length ? 'tone-green' : 'tone-amber'}>
            {filled}/{fields.length}
          </span>
        </button>
      ))}
    </nav>
  );
}

/**
 * The tone chooses the colour alone; the icon is the same for both.
 */
export function ProfileNote({ tone = 'success', children }: { tone?: 'success' | 'info'; children: ReactNode }) {
  return (
    <p className={`notice ${tone === 'success' ? 'tone-green' : 'tone-accent'}`}>
      <ShieldCheck aria-hidden />
      <span>{children}</span>
    </p>
  );
}
