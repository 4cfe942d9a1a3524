/*
 * Offers to forget remote access, and asks before it does. The question is local state; the result
 * is not awaited here.
 */
import { useState } from 'react';
import { Button, ConfirmDialog } from '../kit/index.ts';
import { runRemoteAction } from './remote-status.ts';

/** Some problems end only with a new start. */
export function ForgetRemoteAccess() {
  const [isAsking, setAsking] = useState(false);
  return (
    <div className="line forget">
      <small>Forgetting remote access removes every paired phone and this computer’s keys.</small>
      <Button size="sm" variant="danger-outline" onClick={() => setAsking(true)}>
        Forget remote access
      </Button>
      {isAsking && (
        <ConfirmDialog
          title="Forget remote access?"
          message="No paired phone can reach this computer any more. To use one again, turn remote access on and pair it anew."
          confirmLabel="Forget remote access"
          destructive
          oncancel={() => setAsking(false)}
          onconfirm={() => {
            // The dialog closes before the call goes out, so it does not stay open when the call
            // is slow or fails.
            setAsking(false);
            // runRemoteAction catches and logs a failure, so the dropped promise cannot reject
            // unhandled.
            void runRemoteAction((it) => it.forget());
          }}
        />
      )}
    </div>
  );
}
