/*
 * Draws a link to the remote access page while remote access is on, connecting or in trouble. It
 * reads the same store as the phone page and may start the same watch, so it works on screens
 * without that page.
 */
import { useEffect } from 'react';
import { Link } from 'react-router';
import { useStore } from 'zustand';
import type { RemoteAccessStatus } from '../../src/shared/platform-contracts/remote-access.ts';
import { classNames } from '../kit/index.ts';
import { RemoteStatusStore, startRemoteStatus } from './remote-status.ts';
import { REMOTE_INDICATOR_STATES } from './remote-texts.ts';

/** Says in the title bar, on every screen, that phones can reach this computer. */
export function RemoteAccessIndicator() {
  const status = useStore(RemoteStatusStore, (it) => it.status);
  useEffect(startRemoteStatus, []);
  // No status yet counts like a state that is not told of: the link is absent.
  if (!status || !REMOTE_INDICATOR_STATES.includes(status.state)) return null;
  const { state } = status;
  return (
    <Link
      to="/remote-access"
      className={classNames('remote-state', state === 'connected' && 'tone-green', state === 'error' && 'tone-amber')}
      title={indicatorLabel(status)} // also what is read out, in place of the short text
    >
      <span aria-hidden>{state === 'connected' ? 'Remote on' : 'Remote'}</span>
    </Link>
  );
}

function indicatorLabel({ state, phones }: RemoteAccessStatus): string {
  if (state === 'error') return 'Remote access needs attention';
  // After the line above, connecting and reconnecting are what is left for this text.
  if (state !== 'connected') return 'Remote access connecting';
  const count = phones.filter((it) => it.connected).length;
  // Being connected to the service does not need a phone, so zero has its own words.
  if (count === 0) return 'Remote access on';
  return `Remote access: ${count} ${count === 1 ? 'iPhone' : 'iPhones'} connected`;
}
