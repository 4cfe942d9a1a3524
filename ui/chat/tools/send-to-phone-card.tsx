/*
 * Shows how a file request to the phone stands and lets the user try it again. The recorded
 * request supplies the name until a live one is loaded; everything else, from the status to the
 * retry, depends on the live file. The helpers at the end weigh the problem against the phones now
 * listed, because a request can say 'unpaired' although a phone has been paired since. They decide
 * the problem text, the link to the phone page and whether a phone must be chosen.
 */
import { useState } from 'react';
import { Link } from 'react-router';
import type { FileSendProblem, FileSendView } from '../../../src/shared/chat/file-send.ts';
import { callPlatform } from '../../bridge/calls.ts';
import { Button, buttonClass, inputClass, labelClass } from '../../kit/index.ts';
import { PrivateText } from '../private-text.tsx';
import { FILE_DELIVERY_STATE_LABELS } from './row-state.ts';
import type { FileRequestLoad } from './use-file-request.ts';

/**
 * Typed by problem, so a new problem does not compile without a text.
 */
const FILE_DELIVERY_PROBLEM_TEXTS: Record<FileSendProblem, string> = {
  unpaired: 'The phone is not paired with this computer.',
  choose_phone: 'Select the phone that will receive this file.',
  remote_off: 'Remote Access is not ready. Open iPhone settings, then try again.',
  target_removed: 'The selected phone was removed from pairing. Pair it again, then try again.',
  access: 'File read Access was refused or changed. Check Chat Access, then try again.',
  source_changed: 'The source file changed or was removed. Ask Chat to send its current version.',
  too_large: 'This file is larger than the 1 MiB limit.',
  limit: 'The saved file request or transfer limit was reached.',
  unavailable: 'The file request could not finish. Try again.',
};

const STATE_NOTES: Record<FileSendView['state'], string> = {
  failed: '',
  queued: 'Waiting for the phone to verify this file. Delivery can resume when it connects.',
  received: 'The phone verified the file. This does not confirm that it was saved through Share.',
};

export function SendToPhoneCard({ recorded, load }: { recorded: FileSendView; load: FileRequestLoad }) {
  // A file can be present beside an error: it is then the last known one, and the retry is
  // disabled until the status is fresh.
  const { file, error, loading, refresh } = load;
  return (
    <section className="tool-card">
      <header>
        <h2>Send to your phone</h2>
        <p className="muted" role="status">
          {loading ? 'Checking status…' : statusText(load)}
        </p>
      </header>
      <dl className="facts">
        <dt>Tool</dt>
        <dd>Phone</dd>
        <dt>Sent</dt>
        <dd>
          <PrivateText text={(file ?? recorded).name} />
          {file?.target && <span className="row-line">{file.target}</span>}
          {file?.receipt && <span className="row-line">{`${file.receipt.size.toLocaleString()} bytes`}</span>}
        </dd>
        {file?.problem && (
          <>
            <dt>Problem</dt>
            <dd>{problemText(file, file.problem)}</dd>
          </>
        )}
      </dl>
      {file && STATE_NOTES[file.state] && <p>{STATE_NOTES[file.state]}</p>}
      {file && file.state !== 'received' && <RetryDelivery file={file} isStale={loading || error !== ''} />}
      {error && (
        <p className="failure" role="alert">
          {error}
          <Button size="sm" onClick={refresh}>
            Refresh status
          </Button>
        </p>
      )}
    </section>
  );
}

/**
 * Offered for queued files as well as failed ones. It keeps the chosen phone and the progress of
 * its own call, apart from the loading of the status.
 */
function RetryDelivery({ file, isStale }: { file: FileSendView; isStale: boolean }) {
  const [chosen, setChosen] = useState('');
  const [isTrying, setTrying] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  const needsChoice = mustChoosePhone(file);
  // A chosen phone that has left the list counts as no choice, so its id is not sent and the
  // select falls back to its first option.
  const phoneId = file.phones.some(({ id }) => id === chosen) ? chosen : '';
  const isOff = isTrying || isStale;
  const way = wayToPhone(file);

  async function retry(): Promise<void> {
    setTrying(true);
    setFailed(false);
    const request = { conversationId: file.conversationId, requestId: file.id };
    try {
      // A phone is named only if the request has no target yet and one was chosen. With phones 'a'
      // and 'b', no target and 'b' chosen, phoneId 'b' is added; with a single phone nothing is
      // chosen and the bare request goes out.
      await callPlatform('chat.retryFile', file.target || !phoneId ? request : { ...request, phoneId });
    } catch {
      // The cause is dropped: the user gets one fixed text that sends them to the status.
      setFailed(true);
    } finally {
      setTrying(false);
    }
  }

  return (
    <>
      {needsChoice && (
        <label>
          <span className={labelClass}>Phone</span>
          <select
            className={inputClass}
            value={phoneId}
            disabled={isOff}
            onChange={({ target }) => setChosen(target.value)}
          >
            <option value="">Select a phone</option>
            {file.phones.map(({ id, label }) => (
              <option key={id} value={id}>
                {label}
              </option>
            ))}
          </select>
        </label>
      )}
      <footer>
        {way && (
          <Link to="/remote-access" className={buttonClass('secondary', 'sm')}>
            {way}
          </Link>
        )}
        <Button size="sm" disabled={isOff || (needsChoice && !phoneId)} onClick={retry}>
          {isTrying ? 'Trying…' : 'Try again'}
        </Button>
      </footer>
      {hasFailed && (
        <p className="field-error" role="alert">
          Could not retry this file request. Check its status, then try again.
        </p>
      )}
    </>
  );
}

function statusText({ file, error }: FileRequestLoad): string {
  if (!file) return 'Request unavailable';
  const label = FILE_DELIVERY_STATE_LABELS[file.state];
  // After a failed refresh the state may be out of date, so 'Queued' becomes 'Last known: Queued'.
  return error ? `Last known: ${label}` : label;
}

function problemText(file: FileSendView, problem: FileSendProblem): string {
  // For 'unpaired' the answer depends on the phones listed now: none keeps the original text, one
  // says that a phone is paired, and two without a target ask for a choice. Other problems keep
  // their own text.
  if (!isPairedNow(file)) return FILE_DELIVERY_PROBLEM_TEXTS[problem];
  if (mustChoosePhone(file)) return FILE_DELIVERY_PROBLEM_TEXTS.choose_phone;
  return 'A phone is paired. Try again to prepare the file.';
}

/** What leads to the phone page, where the problem is solved there. */
function wayToPhone(file: FileSendView): string {
  if (file.problem === 'remote_off') return 'iPhone settings';
  // A removed target leads to pairing even if other phones are listed, while 'unpaired' does so
  // only as long as the list is empty.
  const needsPairing = file.problem === 'target_removed' || (file.problem === 'unpaired' && !isPairedNow(file));
  return needsPairing ? 'Pair a phone' : '';
}

/**
 * A single phone needs no choice, and neither does a request that already has its target.
 */
const mustChoosePhone = ({ target, phones }: FileSendView) => !target && phones.length > 1;
/**
 * True only for a request whose problem is 'unpaired'; for any other problem it is false even when
 * phones are listed.
 */
const isPairedNow = ({ problem, phones }: FileSendView) => problem === 'unpaired' && phones.length > 0;
