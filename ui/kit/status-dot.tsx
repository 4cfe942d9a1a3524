/*
 * Shows a status as a small mark whose class and content come from one table. Assistive technology
 * gets it as an image named by the label, so the label has to carry the meaning.
 */
import { Check, CircleAlert, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { classNames } from './classes.ts';
import { Spinner } from './spinner.tsx';

export type Status = 'done' | 'running' | 'failed' | 'waiting' | 'queued' | 'unknown';

/**
 * The Record type demands an entry for each Status. Without a mark, as for queued, the span stays
 * empty.
 */
const LOOKS: Record<Status, { className: string; mark?: ReactNode }> = {
  done: { className: 'tone-green', mark: <Check /> },
  running: { className: 'tone-accent', mark: <Spinner /> },
  failed: { className: 'tone-red', mark: <X /> },
  waiting: { className: 'tone-amber', mark: <CircleAlert /> },
  queued: { className: 'status-queued' },
  unknown: { className: 'status-unknown', mark: '?' },
};

export function StatusDot({ status, label }: { status: Status; label: string }) {
  const { className, mark } = LOOKS[status];
  return (
    <span role="img" aria-label={label} title={label} className={classNames('status-dot', className)}>
      {mark}
    </span>
  );
}
