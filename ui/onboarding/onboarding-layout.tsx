/*
 * Frames the onboarding screens: an introduction with the progress list on one side, and the
 * current step as children on the other. The layout stays mounted while its children change, so it
 * also looks after the focus, which would be lost whenever a step goes away with the button that
 * had it.
 */
import { CalendarClock, EyeOff, type LucideIcon, Smartphone } from 'lucide-react';
import { type ReactNode, useEffect, useRef } from 'react';
import { catchLostFocus, ignoreDoubleClick, Wordmark } from '../kit/index.ts';
import { ONBOARDING_STEPS } from './onboarding-screens.ts';

/**
 * The titles serve as React keys too, so they must differ.
 */
const POINTS: { Icon: LucideIcon; title: string; line: string }[] = [
  {
    Icon: EyeOff,
    title: 'Private details are hidden',
    line: 'Names, numbers and addresses are covered before a message leaves.',
  },
  {
    Icon: CalendarClock,
    title: 'Apps and schedules',
    line: 'Mini apps run here and do work for you on a timer.',
  },
  {
    Icon: Smartphone,
    title: 'Use it from your phone',
    line: 'Your account links the phone to this desktop.',
  },
];

export function OnboardingLayout({ step, children }: { step: number; children: ReactNode }) {
  const page = useRef<HTMLElement>(null);
  useEffect(() => {
    // The body is the active element when nothing else has the focus. Effects of children run
    // first, so a step that has already focused its own field keeps it. The main element can take
    // the focus because of its tabIndex of -1.
    if (document.activeElement === document.body) page.current!.focus(); // a whole screen may have gone before
    // What catchLostFocus returns becomes the cleanup of the effect.
    return catchLostFocus(page.current!); // each step takes its buttons with it
  }, []);
  return (
    <div className="first-run">
      <div className="drag-strip" />
      <section className="intro" aria-label="Zivra">
        <Wordmark height={22} />
        <div>
          <h1>
            Your assistant, with your <span className="inked">private details</span> kept on this computer.
          </h1>
          <ul>
            {POINTS.map(({ Icon, title, line }) => (
              <li key={title}>
                <Icon />
                <span>
                  <b>{title}</b>
                  <span>{line}</span>
                </span>
              </li>
            ))}
          </ul>
        </div>
        <OnboardingSteps current={step} />
      </section>
      <main ref={page} tabIndex={-1} className="first-run-page" onClickCapture={ignoreDoubleClick}>
        <div className="first-run-step">{children}</div>
      </main>
    </div>
  );
}

/**
 * Steps count from 1. With current at 2, the first shows a tick, the second is marked as the
 * current step, and later ones show just their number.
 */
function OnboardingSteps({ current }: { current: number }) {
  return (
    <ol className="steps" aria-label="Onboarding steps">
      {ONBOARDING_STEPS.map((label, index) => {
        const number = index + 1;
        const isDone = number < current;
        const isCurrent = number === current;
        return (
          <li
            key={label}
            className={isDone ? 'step-done' : isCurrent ? 'step-current' : undefined}
            aria-current={isCurrent ? 'step' : undefined}
          >
            {index > 0 && <i>›</i>}
            {isDone ? '✓' : number} {label}
          </li>
        );
      })}
    </ol>
  );
}
