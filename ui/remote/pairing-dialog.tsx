/*
 * Shows a pairing in a dialog, from the code to scan up to its approval or end. The phase comes
 * from outside and picks the content, so nothing here moves the pairing on by itself. The buttons
 * send actions, and the dialog changes once its owner passes a new pairing or stops drawing it.
 */
import { CircleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import type { PairingView } from '../../src/shared/platform-contracts/remote-access.ts';
import { Button, classNames, dialogPanelClass, Modal, Spinner } from '../kit/index.ts';
import { PairingTextCopy } from './pairing-text-copy.tsx';
import { runRemoteAction } from './remote-status.ts';
import { groupByFour } from './remote-texts.ts';
import { useMinutesLeft } from './use-minutes-left.ts';

/**
 * Closing the dialog, Cancel and Done all run this, so Done too ends a pairing that is already
 * approved. There is no local open state to reset.
 */
const cancel = () => runRemoteAction((it) => it.cancelPairing());

export function PairingDialog({ pairing }: { pairing: PairingView }) {
  return (
    <Modal aria-label="Pair a phone" panelClassName={classNames(dialogPanelClass, 'pairing-dialog')} onClose={cancel}>
      <h3>Pair a phone</h3>
      <PairingPhase pairing={pairing} />
    </Modal>
  );
}

/**
 * Each phase has its own content. Expired and ended differ in their title alone and share the way
 * to a new code.
 */
function PairingPhase({ pairing }: { pairing: PairingView }) {
  switch (pairing.phase) {
    case 'waiting':
      return <WaitingForPhone pairing={pairing} />;
    // The approval itself happens in another window; here the user gets the fingerprint to
    // compare, as soon as there is a candidate.
    case 'awaiting_approval':
      return (
        <>
          <PhaseText title="A phone wants to pair">
            Approve the iPhone in the window that Zivra opened. Check that your iPhone shows the same code.
          </PhaseText>
          {pairing.candidate && <Fingerprint value={pairing.candidate.fingerprint} />}
          <p className="small muted">
            A paired iPhone acts as you: it can open your installed apps, see and cancel their runs, answer approvals
            and change app Access.
          </p>
        </>
      );
    case 'approved':
      return (
        <>
          <PhaseText title="Phone paired">
            It connects in a moment. Your iPhone then shows your chats and approvals.
          </PhaseText>
          <footer>
            <Button variant="primary" onClick={cancel}>
              Done
            </Button>
          </footer>
        </>
      );
    case 'expired':
    case 'ended':
      return (
        <>
          <PhaseText title={pairing.phase === 'expired' ? 'This code expired' : 'Pairing ended'}>
            Make a new code and scan it with your iPhone.
          </PhaseText>
          <CodeButtons isOver />
        </>
      );
  }
}

/**
 * The status role lets a screen reader tell of a new phase without moving the focus.
 */
function PhaseText({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div role="status">
      <b>{title}</b>
      <p className="small muted">{children}</p>
    </div>
  );
}

/**
 * While a code still works, New code is the secondary choice. Once it is over, a new one is the
 * way on and becomes primary.
 */
function CodeButtons({ isOver = false }: { isOver?: boolean }) {
  return (
    <footer>
      <Button onClick={cancel}>Cancel</Button>
      <Button variant={isOver ? 'primary' : 'secondary'} onClick={() => runRemoteAction((it) => it.startPairing())}>
        New code
      </Button>
    </footer>
  );
}

/**
 * The picture and the text of the code may each be absent: a spinner holds the place of the first,
 * and the second is left out. The text is also the key of its copy control, so a new code starts
 * without the old “Copied”.
 */
function WaitingForPhone({ pairing: { qrSvgDataUrl, code, expiresAt } }: { pairing: PairingView }) {
  // Rounded up and at least 1: with 61 seconds left it says 2 minutes, with 60 or fewer 1 minute.
  const minutes = useMinutesLeft(expiresAt);
  return (
    <>
      <div className="pairing">
        {qrSvgDataUrl ? (
          <img className="qr" src={qrSvgDataUrl} alt="Pairing code" width={192} height={192} />
        ) : (
          <span className="qr">
            <Spinner />
          </span>
        )}
        <div>
          <ol>
            <li>Open Zivra on your iPhone.</li>
            <li>Tap Pair a desktop.</li>
            <li>Point the camera at this code.</li>
          </ol>
          {code && <PairingTextCopy key={code} text={code} />}
        </div>
      </div>
      <p className="small muted">
        Waiting for your phone · code expires in {minutes} {minutes === 1 ? 'minute' : 'minutes'}
      </p>
      <p className="notice tone-amber">
        <CircleAlert />
        Only pair a phone that is yours. A paired phone can read your chats and approve actions.
      </p>
      <CodeButtons />
    </>
  );
}

/**
 * Puts each group of four in a span of its own: “ab12cd34” becomes “ab12” and “cd34”. The space
 * inside each span keeps the groups apart when read as text.
 */
function Fingerprint({ value }: { value: string }) {
  return (
    <p className="fingerprint">
      {groupByFour(value)
        .split(' ')
        .map((group, position) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: groups may repeat, and never move
          <span key={position}>{group} </span>
        ))}
    </p>
  );
}
