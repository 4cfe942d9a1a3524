import { normalizeName } from '../../../../shared/normalize-name.ts';
import type { FieldTarget } from '../form-adapters/form-adapter.ts';

/**
 * The elements that stand for those of an earlier scan, by the engine's numbers, where the page has built its form anew.
 * A field is known by its kind and its label, and by its selector or place among those that look the same. One that could
 * be another has no successor.
 */
export function successorsOf(before: readonly FieldTarget[], now: readonly FieldTarget[]): Map<number, number> {
  return new Map(
    before.flatMap((target) => {
      const next = successorOf(target, before, now);
      return next ? pairsOf(target, next) : [];
    }),
  );
}

function successorOf(target: FieldTarget, before: readonly FieldTarget[], now: readonly FieldTarget[]) {
  const isAlike = ({ role, label }: FieldTarget) => {
    return role === target.role && normalizeName(label) === normalizeName(target.label);
  };
  const candidates = now.filter(isAlike);
  const bySelector = target.css ? candidates.filter(({ css }) => css === target.css) : [];
  if (bySelector.length === 1) return bySelector[0];
  const peers = before.filter(isAlike);
  return peers.length === candidates.length ? candidates[peers.indexOf(target)] : undefined;
}

function pairsOf(old: FieldTarget, next: FieldTarget): [number, number][] {
  const pairs: [number | undefined, number | undefined][] = [[old.backendId, next.backendId]];
  for (const [text, optionId] of old.optionTextToId ?? []) {
    pairs.push([old.optionTargets?.get(optionId), next.optionTargets?.get(next.optionTextToId?.get(text) ?? '')]);
  }
  return pairs.filter((pair): pair is [number, number] => !pair.includes(undefined));
}
