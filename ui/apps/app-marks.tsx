/*
 * Small marks that stand for an app and its state wherever apps are listed or shown.
 */
import type { AppSummary } from '../../src/shared/platform-contracts/apps.ts';
import { Badge, classNames, Spinner } from '../kit/index.ts';
import { APP_STATE_LABELS } from './app-texts.ts';

/** Stands for an app where it has no picture. */
export function AppInitial({ name, size }: { name: string; size?: 'small' | 'large' }) {
  // Destructuring a string takes a whole code point, so an emoji is not cut in half; an empty name
  // gives an empty mark.
  const [first = ''] = name;
  return (
    <span className={classNames('initial', size && `initial-${size}`)} aria-hidden>
      {first.toUpperCase()}
    </span>
  );
}

export function AppStateBadge({ state }: { state: AppSummary['state'] }) {
  const { label, tone } = APP_STATE_LABELS[state];
  const isBusy = state === 'loading' || state === 'stopping';
  return (
    <Badge tone={tone} icon={isBusy && <Spinner />}>
      {label}
    </Badge>
  );
}
