/*
 * Finds the question above toggles and answer buttons and writes it into legendPath, and also into
 * groupKey where the markup gives no usable key. Evidence is gathered over all controls first,
 * because a question or prompt counts only when at least two controls share it. Changed controls
 * are copies, so the input stays as it was.
 */
import type { Control } from '../page-controls/control.ts';
import { bestLabel } from './best-label.ts';

const MAX_OPTION_LENGTH = 60;
const ANSWER_BUTTON = /^(?:yes|no|true|false|agree|disagree|accept|decline)$/i;

/** Gathers the toggles that answer one question although nothing in the markup joins them. */
export function groupOptionRuns(controls: readonly Control[]): Control[] {
  const keys = structuralKeys(controls);
  // A key holds if two or more toggles carry it and they stand under at most one question. One key
  // spread over two questions fails, and its toggles are then joined by their own questions.
  const isReal = (key: string | undefined) => {
    const known = key === undefined ? undefined : keys.get(key);
    return known !== undefined && known.size >= 2 && known.questions.size <= 1;
  };
  const questions = new Map(
    controls.map((control) => [control, isReal(control.groupKey) ? undefined : questionOfOption(control)]),
  );
  const prompts = new Map(controls.map((control) => [control, promptOfButton(control)]));
  const isShared = { question: repeated(questions.values()), prompt: repeated(prompts.values()) };

  return controls.map((control) => {
    const prompt = prompts.get(control);
    if (prompt && isShared.prompt.has(prompt)) return under(control, prompt);
    const question = questions.get(control);
    if (question && isShared.question.has(question)) return under(control, question);
    const { groupKey, signals } = control;
    // Past this line the key is real, so the lookup in keys below cannot miss.
    if (!isToggle(control) || !isReal(groupKey)) return control;
    // No person reads the name that joins the group.
    const legend = nearbyQuestion(control) ?? [...keys.get(groupKey!)!.questions][0] ?? signals.nearbyText?.at(-1);
    // A legend that is already there wins over text found nearby.
    return legend && !control.signals.legendPath?.length ? withLegend(control, legend) : control;
  });
}

/** How many toggles share a key, and under which questions they stand. */
function structuralKeys(controls: readonly Control[]): Map<string, { size: number; questions: Set<string> }> {
  const keys = new Map<string, { size: number; questions: Set<string> }>();
  for (const control of controls) {
    if (!isToggle(control) || !control.groupKey) continue;
    const known = keys.get(control.groupKey) ?? { size: 0, questions: new Set() };
    const question = nearbyQuestion(control);
    if (question) known.questions.add(question);
    // The spread keeps the same Set, so questions added above are not lost.
    keys.set(control.groupKey, { ...known, size: known.size + 1 });
  }
  return keys;
}

function questionOfOption(control: Control): string | undefined {
  if (!isToggle(control)) return undefined;
  const label = bestLabel(control);
  // A label that ends in "?" is a question itself and not an option.
  const isOption = label !== '' && label.length <= MAX_OPTION_LENGTH && !label.endsWith('?');
  return isOption ? nearbyQuestion(control) : undefined;
}

function nearbyQuestion({ signals }: Control): string | undefined {
  // The last fitting text wins. "Why?" is too short with its 4 characters.
  return signals.nearbyText?.findLast((text) => text.endsWith('?') && text.length >= 8 && text.length <= 120);
}

function promptOfButton(control: Control): string | undefined {
  if (control.role !== 'button' || control.groupKey || !ANSWER_BUTTON.test(bestLabel(control))) return undefined;
  const prompt = control.signals.nearbyText?.at(-1);
  return prompt && prompt.length >= 12 && prompt.length <= 160 ? prompt : undefined;
}

function repeated(values: Iterable<string | undefined>): Set<string | undefined> {
  const seen = new Set<string | undefined>();
  // Set.add returns the set, so the first sighting is filtered out and later ones pass: a, b, a
  // gives only a. undefined can be in the result too, which is why callers test their value first.
  return new Set([...values].filter((value) => seen.has(value) || !seen.add(value)));
}

function under(control: Control, question: string): Control {
  // The question doubles as the key, so toggles under equal questions share it wherever they
  // stand.
  return withLegend({ ...control, groupKey: question }, question);
}

function withLegend(control: Control, legend: string): Control {
  return { ...control, signals: { ...control.signals, legendPath: [legend] } };
}

function isToggle({ role }: Control): boolean {
  return role === 'checkbox' || role === 'radio';
}
