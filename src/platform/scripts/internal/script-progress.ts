import { matchesSchema, type ScriptProgress, scriptProgressSchema } from '../../../shared/sdk/index.ts';
import { EntryError } from '../../registry/index.ts';

const MAX_LABEL = 512;

/** A report as it is stored. It may only go forward, towards the total that the first one named. */
export function scriptProgress(
  value: unknown,
  previous: ScriptProgress | undefined,
  redact: (text: string) => string,
): ScriptProgress {
  const isNext =
    matchesSchema(scriptProgressSchema, value) &&
    value.current <= value.total &&
    (!previous || (value.total === previous.total && value.current >= previous.current));
  if (!isNext) throw new EntryError('invalid_args', 'Invalid script progress.');
  const { current, total, label } = value;
  return { current, total, ...(label !== undefined && { label: firstOf(redact(label)) }) };
}

function firstOf(label: string): string {
  return [...label].slice(0, MAX_LABEL).join('');
}
