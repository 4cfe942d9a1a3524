/*
 * Shows the state of remote access, or why there is none yet. The page starts the shared watch and
 * draws from its store. A known status wins over a problem, so the last one stays on screen after
 * the stream ends.
 */
import '../styles/management.css';
import './phone.css';
import { useEffect, useRef } from 'react';
import { useStore } from 'zustand';
import { catchLostFocus, Failure, Loading } from '../kit/index.ts';
import { RemoteAccessPanel } from './remote-access-panel.tsx';
import { RemoteStatusStore, startRemoteStatus } from './remote-status.ts';

export function PhonePage() {
  const page = useRef<HTMLDivElement>(null);
  const { status, problem } = useStore(RemoteStatusStore);
  // Safe to repeat: a call while a watch runs does nothing, so the title bar can start it too.
  useEffect(startRemoteStatus, []);
  useEffect(() => catchLostFocus(page.current!), []); // with each state other controls come and go
  return (
    <div ref={page} className="narrow phone" tabIndex={-1}>
      <header className="view-head">
        <h1>Phone</h1>
        <p>Use Zivra from your phone. The phone talks to this computer; your data stays here.</p>
      </header>
      {status ? (
        <RemoteAccessPanel status={status} />
      ) : problem ? (
        <Failure onRetry={startRemoteStatus}>The state of remote access could not be read.</Failure>
      ) : (
        <Loading role="status">Loading…</Loading>
      )}
    </div>
  );
}
