/*
 * Context is decided first, from the controls as they come in. refineControls then drops the lists
 * of open dropdowns and derives captions, and groupOptionRuns goes last, because it reads those
 * captions and the group keys set here.
 */
import type { Control } from '../page-controls/control.ts';
import { isChrome } from './chrome-field.ts';
import { groupOptionRuns } from './option-runs.ts';
import { refineControls } from './refine.ts';

/** The controls with their place on the page, their captions and their questions. */
export function classifyPageControls(controls: readonly Control[]): Control[] {
  return groupOptionRuns(refineControls(classifyControls(controls)));
}

function classifyControls(controls: readonly Control[]): Control[] {
  return controls.map((control) => {
    if (isChrome(control)) return { ...control, context: 'chrome' };
    const formRootId = formRootOf(control);
    // A toggle without a key of its own is grouped by its last legend.
    const groupKey = control.groupKey ?? (isToggle(control) ? control.signals.legendPath?.at(-1) : undefined);
    return {
      ...control,
      context: formRootId ? 'form' : 'unknown',
      ...(formRootId && { formRootId }),
      ...(groupKey && { groupKey }),
    };
  });
}

function formRootOf({ frameKey, domFormIndex, inAxForm }: Control): string | undefined {
  // The first form has index 0, so the test is against undefined and not for truth.
  if (domFormIndex !== undefined) return `form:${frameKey}:${domFormIndex}`;
  return inAxForm && `form:${frameKey}:ax`;
}

function isToggle({ role }: Control): boolean {
  return role === 'radio' || role === 'checkbox';
}
