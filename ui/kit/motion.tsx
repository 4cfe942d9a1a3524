import { type HTMLMotionProps, MotionConfig, motion, type Transition } from 'motion/react';
import { type ReactNode, useSyncExternalStore } from 'react';
import { classNames } from './classes.ts';

export const MOTION_SPRING = { type: 'spring', stiffness: 380, damping: 32, mass: 0.8 } as const satisfies Transition;
export const MOTION_EASE = [0.22, 1, 0.36, 1] as const;

const LAST_STAGGERED_POSITION = 6;

const reducedMotion = window.matchMedia('(prefers-reduced-motion: reduce)');

function followReducedMotion(onChange: () => void): () => void {
  reducedMotion.addEventListener('change', onChange);
  return () => reducedMotion.removeEventListener('change', onChange);
}

export function useReducedMotion(): boolean {
  return useSyncExternalStore(followReducedMotion, () => reducedMotion.matches);
}

/** Around the whole interface: the default transition, and none under reduced motion. */
export function MotionRoot({ children }: { children: ReactNode }) {
  const isReduced = useReducedMotion();
  return (
    <MotionConfig
      reducedMotion={isReduced ? 'always' : 'never'}
      transition={isReduced ? { duration: 0 } : MOTION_SPRING}
    >
      {children}
    </MotionConfig>
  );
}

/** A page that fades in while its first children appear one after another. */
export function MotionPage({ className, ...attributes }: HTMLMotionProps<'div'>) {
  return <motion.div {...attributes} {...fade(0.24)} className={classNames('motion-page', className)} />;
}

/** Fades in, and out where an `AnimatePresence` waits for it. */
export function fade(seconds: number): HTMLMotionProps<'div'> {
  const isReduced = reducedMotion.matches;
  return {
    initial: isReduced ? false : { opacity: 0 },
    animate: { opacity: 1 },
    exit: { opacity: 0 },
    transition: { duration: isReduced ? 0 : seconds, ease: MOTION_EASE },
  };
}

/** The entrance and exit of one item, later the further down it stands. */
export function itemMotion(position = 0): HTMLMotionProps<'div'> {
  if (reducedMotion.matches) {
    return { initial: false, animate: { opacity: 1 }, exit: { opacity: 0 }, transition: { duration: 0 } };
  }
  return {
    initial: { opacity: 0, y: 8 },
    animate: {
      opacity: 1,
      y: 0,
      transition: { duration: 0.3, ease: MOTION_EASE, delay: 0.03 * Math.min(position, LAST_STAGGERED_POSITION) },
    },
    exit: { opacity: 0, y: -4, transition: { duration: 0.12 } },
  };
}

/** Lies in the selected item of a group, behind its content, and slides there from the item before. */
export function SelectionIndicator({ id, className }: { id: string; className?: string }) {
  return (
    <motion.span
      aria-hidden
      layoutId={id}
      layout="position"
      initial={false}
      transition={reducedMotion.matches ? { duration: 0 } : MOTION_SPRING}
      className={classNames('motion-selection', className)}
    />
  );
}
