/*
 * Shows a bell with the number of pending interactions and, once pressed, a popover in which they
 * can be answered. One watched list feeds the count, the empty text and the items, so they agree
 * in each render.
 */
import { Bell } from 'lucide-react';
import { useState } from 'react';
import { IconButton } from '../../kit/index.ts';
import { ActivityPopover } from './activity-popover.tsx';
import { PendingRequestItem } from './pending-request-item.tsx';
import { usePendingInteractions } from './use-pending-interactions.ts';

export function PendingRequestsButton() {
  const interactions = usePendingInteractions();
  // Apart from the list on purpose: when the count falls from 1 to 0 the bell goes, but an open
  // popover stays and says that nothing is pending.
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      {interactions.length > 0 && (
        <span className="counted">
          <IconButton
            label="Open pending requests"
            aria-haspopup="dialog"
            aria-expanded={isOpen}
            icon={<Bell />}
            onClick={() => setIsOpen(true)}
          />
          <span className="count">{interactions.length}</span>
        </span>
      )}
      {isOpen && (
        <ActivityPopover title="Pending requests" onClose={() => setIsOpen(false)}>
          {interactions.length === 0 && <p className="muted">No pending requests.</p>}
          {interactions.map((item, position) => (
            <PendingRequestItem key={item.id} item={item} position={position} />
          ))}
        </ActivityPopover>
      )}
    </>
  );
}
