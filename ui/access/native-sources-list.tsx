/*
 * Lists the native sources of this device with buttons to connect and disconnect them. The rows
 * come from the store's snapshot, and a click goes to the platform through one shared runner,
 * which supplies the running id and the error of the action. The component does not change the
 * snapshot itself; new states reach it through the store.
 */
import { useStore } from 'zustand';
import type { NativeSourceView } from '../../src/shared/platform-contracts/native-sources.ts';
import { callPlatform } from '../bridge/calls.ts';
import { Button } from '../kit/index.ts';
import { AccessIcon } from './access-icons.tsx';
import { AccessErrorLine, AccessList, AccessRow } from './access-rows.tsx';
import { nativeSourceStatus } from './native-source-status.ts';
import { NativeSourcesStore } from './native-sources-store.ts';
import { useCallFor } from './use-call-for.ts';

/**
 * Connect is disabled for these, as a request could not succeed until the permission changes.
 * `write-only` is not among them: full access can still be asked for.
 */
const CLOSED_TO_US: NativeSourceView['permission'][] = ['unavailable', 'restricted', 'denied'];

/** What this computer's system offers, each to be connected with the system's permission. */
export function NativeSourcesList() {
  const { snapshot, error: statusError } = useStore(NativeSourcesStore);
  const { runningId, error, run } = useCallFor('This did not work. Try again.');
  const sources = snapshot?.sources ?? [];
  // The store drops its snapshot when reading fails, so that failure ends up here and shows its
  // text alone. Before the first snapshot the text is null.
  if (sources.length === 0) return <AccessErrorLine text={statusError} />;

  const isBusy = runningId !== null;
  const isUnknown = statusError !== null;
  // One pending source marks Connect as unavailable on all rows, while Disconnect stays open to
  // end the waiting.
  const isAnyPending = sources.some(({ pending }) => pending);
  return (
    <>
      <AccessList label="On this device" name="Native sources" headingLevel={4} error={error ?? statusError}>
        {sources.map((source) => {
          // The two buttons do not exclude each other: a source that is enabled or pending but not
          // connected shows both. An old error does not mark the row as a problem while a new
          // request is pending.
          const { id, name, permission, enabled, pending, connected } = source;
          return (
            <AccessRow
              key={id}
              icon={<AccessIcon icon="calendar" />}
              title={name}
              line={nativeSourceStatus(source)}
              isProblem={source.error !== null && !pending}
            >
              {(enabled || pending) && (
                <Button
                  size="sm"
                  variant="danger-outline"
                  aria-label={`Disconnect ${name}`}
                  disabled={isUnknown}
                  aria-disabled={isBusy}
                  onClick={() => run(id, () => callPlatform('nativeSources.disconnect', { id }))}
                >
                  Disconnect
                </Button>
              )}
              {!connected && (
                <Button
                  size="sm"
                  aria-label={`Connect ${name}`}
                  disabled={isUnknown || CLOSED_TO_US.includes(permission)}
                  aria-disabled={isBusy || isAnyPending}
                  onClick={() => run(id, () => callPlatform('nativeSources.connect', { id }))}
                >
                  Connect
                </Button>
              )}
            </AccessRow>
          );
        })}
      </AccessList>
      <p className="footnote">
        System permission and each app’s Access are separate. Disconnect stops Zivra from using this source.
      </p>
    </>
  );
}
