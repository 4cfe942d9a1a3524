/*
 * Draws a plan with its steps, in a full form or a compact one. The full form shows a count and a
 * bar of completed steps above the list, while the compact form moves the visible progress into
 * the current step. The component holds no state: the props decide all of it, and onInspect is
 * handed to the button as it is.
 */
import { CircleCheck, CircleDashed, CircleDot } from 'lucide-react';
import type { ChatPlan } from '../../../src/shared/chat/plan.ts';
import { Button } from '../../kit/index.ts';
import { inPlace } from '../in-place.tsx';
import { PrivateText } from '../private-text.tsx';

type StepStatus = ChatPlan['plan'][number]['status'];

/**
 * Typed by status, so a status added to the plan's schema does not compile until it has a label.
 */
const PLAN_STEP_LABELS: Record<StepStatus, string> = {
  completed: 'Done',
  in_progress: 'Current',
  pending: 'Up next',
};

const STEP_LOOKS = {
  completed: { Icon: CircleCheck, className: 'step-done' },
  in_progress: { Icon: CircleDot, className: 'step-current' },
  pending: { Icon: CircleDashed, className: 'step-pending' },
};

/** The plan as the agent reported it last. Compact, the steps stand alone and the rest is left to screen readers. */
export function PlanCard({
  plan: { explanation, plan: steps },
  earlier = false,
  onInspect,
  compact = false,
}: {
  plan: ChatPlan;
  /** It comes from an answer before the last one. */
  earlier?: boolean;
  onInspect?: () => void;
  /**
   * Hides the heading and the count from sight but keeps them for screen readers. The explanation
   * is not rendered at all.
   */
  compact?: boolean;
}) {
  // Counts completed steps wherever they stand in the list, so it can differ from the position of
  // the current step.
  const done = steps.filter(({ status }) => status === 'completed').length;
  // Without a handler there is no button. It is placed once: in the header of the full form, or
  // below the steps of the compact one.
  const inspect = onInspect && (
    <Button size="sm" onClick={onInspect}>
      Inspect plan
    </Button>
  );
  const unlessCompact = compact ? 'sr-only' : undefined;
  return (
    <section className="tool-card plan-card">
      <header className={unlessCompact}>
        <h2>Plan</h2>
        {!compact && inspect}
      </header>
      {earlier ? (
        <p className="muted">Recorded in an earlier answer</p>
      ) : (
        <p className={compact ? 'sr-only' : 'muted'}>Reported by the agent</p>
      )}
      {explanation && !compact && (
        <p>
          <PrivateText text={explanation} />
        </p>
      )}
      <div className={unlessCompact}>
        <p>{`${done} of ${steps.length} steps complete`}</p>
        <progress className="progress" value={done} max={steps.length} aria-label="Reported completed plan steps" />
      </div>
      <ol className="plan">
        {inPlace(steps, ({ step, status }, index) => {
          const { Icon, className } = STEP_LOOKS[status];
          // The bar of a current step shows its position, not what is done: the second of four
          // steps gives value 2 of 4 and '2 of 4', even if only one step is completed.
          const isMeasured = compact && status === 'in_progress';
          return (
            <li className={className}>
              <Icon />
              <span className="row-text">
                {compact ? (
                  <b>
                    <PrivateText text={step} />
                  </b>
                ) : (
                  <PrivateText text={step} />
                )}
                {isMeasured ? (
                  <progress className="progress" value={index + 1} max={steps.length} aria-label="Current plan step" />
                ) : (
                  <span className="row-line">{PLAN_STEP_LABELS[status]}</span>
                )}
              </span>
              {isMeasured && <span className="small muted">{`${index + 1} of ${steps.length}`}</span>}
            </li>
          );
        })}
      </ol>
      {compact && inspect}
    </section>
  );
}
