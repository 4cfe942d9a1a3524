/*
 * Shows the access levels as one segmented control, with those not on offer marked unavailable
 * instead of hidden. A key handler takes over the arrow keys, so that they move the focus without
 * changing the level.
 */
import { type KeyboardEvent, useId } from 'react';
import type { AccessLevel, AccessRow } from '../../src/shared/access-state.ts';
import { SegmentedControl } from '../kit/index.ts';
import { LEVELS } from './levels.ts';

export function LevelControl({
  label,
  levels,
  value,
  onChange,
}: {
  label: string;
  /** Those on offer. */
  levels: AccessLevel[];
  value: AccessRow['level'];
  onChange(level: AccessLevel): void;
}) {
  // A value that is not in LEVELS leaves the control with nothing selected.
  return (
    <SegmentedControl<AccessLevel>
      name={useId()}
      aria-label={label}
      className="levels"
      value={LEVELS.find((level) => level.value === value)?.value}
      options={LEVELS.map((level) => ({
        ...level,
        unavailable: levels.includes(level.value) ? undefined : 'Not available for this item',
      }))}
      onChange={onChange}
      onKeyDown={moveOnly}
    />
  );
}

const STEPS: Partial<Record<string, number>> = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 };

/** The arrow keys would choose what they reach. Nobody allows something in passing: here Space chooses. */
function moveOnly(event: KeyboardEvent<HTMLElement>): void {
  const step = STEPS[event.key];
  // Steps are 1 or -1, so a falsy value means another key, which keeps its normal effect.
  if (!step) return;
  event.preventDefault();
  const choices = [...event.currentTarget.querySelectorAll<HTMLInputElement>('input:enabled')];
  const position = choices.indexOf(event.target as HTMLInputElement);
  // Wraps at both ends: with three choices, left from 0 gives -1, which `at` reads as the last,
  // and right from 2 gives 3 % 3 = 0.
  choices.at((position + step) % choices.length)?.focus();
}
