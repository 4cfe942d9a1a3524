/*
 * Lists the paired phones and lets the user pair another or remove one. The list holds no copy of
 * the phones: it draws what it is given, and its actions go out through runRemoteAction. A row
 * only asks for removal; the list keeps the id in question and shows the one dialog that all rows
 * share.
 */
import { Plus, Smartphone } from 'lucide-react';
import { useState } from 'react';
import type { PhoneView } from '../../src/shared/platform-contracts/remote-access.ts';
import { Badge, Button, ConfirmDialog } from '../kit/index.ts';
import { runRemoteAction } from './remote-status.ts';
import { formatShortDate, phoneStateLabel, phoneStatusNote } from './remote-texts.ts';

export function PairedPhonesList({ phones, canPair }: { phones: PhoneView[]; canPair: boolean }) {
  // The id of the phone the dialog asks about; null means that no dialog is open.
  const [removing, setRemoving] = useState<string | null>(null);
  return (
    <>
      <div className="list-title">
        <h2 className="list-label">Paired phones</h2>
        <Button
          size="sm"
          icon={<Plus />}
          disabled={!canPair}
          onClick={() => runRemoteAction((it) => it.startPairing())}
        >
          Pair a phone
        </Button>
      </div>
      {phones.length === 0 ? (
        <div className="card nothing">
          <b>No phone is paired yet</b>
          <p className="small muted">Pair one to answer approvals and follow runs away from your desk.</p>
        </div>
      ) : (
        <ul className="list" aria-label="Paired phones">
          {phones.map((phone) => (
            <PhoneRow
              key={phone.id}
              phone={phone}
              isOnly={phones.length === 1}
              onRemove={() => setRemoving(phone.id)}
            />
          ))}
        </ul>
      )}
      {removing && (
        <ConfirmDialog
          label="Remove iPhone"
          title="Remove iPhone?"
          message="This iPhone can no longer reach this computer. You can pair it again later."
          cancelLabel="Keep phone"
          confirmLabel="Remove phone"
          destructive
          oncancel={() => setRemoving(null)}
          onconfirm={() => {
            // This closes the dialog with the next render. The handler still holds the id from its
            // own render, so the call below gets the right phone.
            setRemoving(null);
            void runRemoteAction((it) => it.removePhone(removing));
          }}
        />
      )}
    </>
  );
}

/**
 * With several phones each row adds the first eight characters of its id, since all have the same
 * title. A single phone needs no such mark.
 */
function PhoneRow({ phone, isOnly, onRemove }: { phone: PhoneView; isOnly: boolean; onRemove(): void }) {
  const note = phoneStatusNote(phone);
  // A phone that is not active gets neither the green badge, even if it still counts as connected,
  // nor the Remove button.
  const isActive = phone.status === 'active';
  return (
    <li className="row">
      <span className="tile">
        <Smartphone />
      </span>
      <span className="row-text">
        <b className="row-title">iPhone</b>
        <span className="row-line">
          Paired {formatShortDate(phone.approvedAt)}
          {!isOnly && ` · ${phone.id.slice(0, 8)}`}
        </span>
        {note && <span className="row-line warning">{note}</span>}
      </span>
      <Badge tone={isActive && phone.connected ? 'green' : 'neutral'}>{phoneStateLabel(phone)}</Badge>
      {isActive && (
        <Button size="sm" onClick={onRemove}>
          Remove
        </Button>
      )}
    </li>
  );
}
