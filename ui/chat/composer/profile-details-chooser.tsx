/*
 * Lets the user choose which saved profile details the next message names. The profile is read
 * once when the page opens, and the ticks stay in local state until the button hands them over as
 * one profile chip. That chip carries the id, label and hidden flag of each chosen detail and
 * leaves the value out.
 */
import { useEffect, useState } from 'react';
import { capClient } from '../../bridge/calls.ts';
import { Badge, Button } from '../../kit/index.ts';
import { ChooserHead, ChooserRow, toggled } from './chooser.tsx';
import { type ProfileDetail, profileDetailRows } from './profile-details.ts';
import type { SourceChip } from './source-chips.ts';

interface ProfileDetailsChooserProps {
  chosenIds: string[];
  onBack(): void;
  onChip(chip: SourceChip): void;
}

/** The message names the details only by their labels; their values stay here. */
export function ProfileDetailsChooser({ chosenIds, onBack, onChip }: ProfileDetailsChooserProps) {
  const rows = useProfileDetails();
  // The ids from the props only set the first state; later changes to them are not picked up while
  // this page is open.
  const [ids, setIds] = useState(chosenIds);
  const isReadable = rows !== 'refused';
  // Starts from the rows, not the ids: the chip follows the profile's order, and an id whose
  // detail is gone or empty drops out. While loading or refused this is empty, which keeps the
  // button disabled.
  const chosen = Array.isArray(rows) ? rows.filter(({ id }) => ids.includes(id)) : [];
  return (
    <>
      <ChooserHead
        title="Profile"
        note={isReadable ? `${chosen.filter(({ hidden }) => hidden).length} hidden from the AI` : undefined}
        onBack={onBack}
      />
      {rows === 'refused' && <p className="small">Chat cannot read your profile. Change this in Access.</p>}
      {Array.isArray(rows) && rows.length === 0 && (
        <p className="small muted">You have no saved details yet. Add them in the Profile app.</p>
      )}
      {isReadable && rows?.length !== 0 && (
        <ul className="source-rows" aria-busy={rows === null}>
          {rows?.map((row) => (
            <ChooserRow key={row.id} isChosen={ids.includes(row.id)} onToggle={() => setIds(toggled(ids, row.id))}>
              <DetailText {...row} />
              <Badge>{row.hidden ? 'Hidden' : 'Shared'}</Badge>
            </ChooserRow>
          ))}
        </ul>
      )}
      <p className="small muted">
        The AI sees a placeholder for each hidden detail. Zivra fills the real value in on this computer.
      </p>
      <Button
        variant="primary"
        size="sm"
        disabled={chosen.length === 0}
        onClick={() =>
          onChip({ kind: 'profile', fields: chosen.map(({ id, label, hidden }) => ({ id, label, hidden })) })
        }
      >
        Use for this message
      </Button>
    </>
  );
}

/**
 * The bar's width comes from the label, so it says nothing about the value's length. "Email" has 5
 * letters and gets 4 + 0.4 × 5 = 6em; from 15 letters on it stays at 10em.
 */
function DetailText({ label, value, hidden }: ProfileDetail) {
  return (
    <span className="row-text">
      <b className="row-title ellipsis">{label}</b>
      {hidden ? (
        <span
          className="hidden-detail"
          role="img"
          aria-label="Private detail hidden"
          style={{ width: `${Math.min(10, 4 + 0.4 * label.length)}em` }}
        />
      ) : (
        <span className="row-line ellipsis">{value}</span>
      )}
    </span>
  );
}

/** Null until the profile has been read. */
function useProfileDetails(): ProfileDetail[] | 'refused' | null {
  const [rows, setRows] = useState<ProfileDetail[] | 'refused' | null>(null);
  useEffect(() => {
    // An answer can come after the page has closed; both outcomes check this flag before they set
    // state.
    let isShown = true;
    // Any rejection ends as "refused", whatever its cause, while a missing profile counts as one
    // without fields.
    capClient('profile')
      .call('profile.get', {})
      .then(
        ({ profile }) => isShown && setRows(profileDetailRows(profile?.fields ?? [])),
        () => isShown && setRows('refused'),
      );
    return () => {
      isShown = false;
    };
  }, []);
  return rows;
}
