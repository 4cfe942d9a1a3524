import { Check, CircleAlert, Info, type LucideIcon, X } from 'lucide-react';
import { AnimatePresence, motion, useIsPresent } from 'motion/react';
import { type ReactNode, use, useEffect, useEffectEvent, useLayoutEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { classNames } from './classes.ts';
import { IconButton } from './icon-button.tsx';
import { itemMotion, useReducedMotion } from './motion.tsx';
import { ViewActiveContext } from './view-active.ts';

export type ToastType = 'success' | 'error' | 'info';

interface ToastBody {
  message: ReactNode;
  type?: ToastType;
  /** The card in the corner, or the dark pill in the middle for undoing. */
  tone?: 'default' | 'dark';
  /** The dark pill's own icon. */
  icon?: ReactNode;
  action?: { label: string; onAction(): void };
  ondismiss(): void;
}

export const TOAST_TYPE_STYLES: Record<ToastType, { Icon: LucideIcon; className: string }> = {
  success: { Icon: Check, className: 'tone-green' },
  error: { Icon: CircleAlert, className: 'tone-red' },
  info: { Icon: Info, className: 'tone-accent' },
};

/** A message that goes by itself after `duration` ms. A new `id` shows the same message anew. */
export function Toast({
  visible,
  duration = 4000,
  id = '',
  ...body
}: ToastBody & { visible: boolean; duration?: number; id?: string }) {
  const { message, type = 'info', ondismiss } = body;
  const identity = JSON.stringify([type, String(message), id]);
  const dismiss = useEffectEvent(ondismiss);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another message gets the whole time again
  useEffect(() => {
    if (!visible) return;
    const timer = setTimeout(() => dismiss(), duration);
    return () => clearTimeout(timer);
  }, [visible, duration, identity]);

  // Not while it is rendered: the screen that this one replaces is there until then, with a place of its own.
  const [host, setHost] = useState<HTMLElement>();
  useLayoutEffect(() => {
    if (visible) setHost(document.getElementById('toast-host') ?? document.body);
  }, [visible]);
  if (!host) return null;
  return createPortal(
    <AnimatePresence mode="wait">
      {visible && <ToastView key={identity} {...body} position={host === document.body ? 'fixed' : 'absolute'} />}
    </AnimatePresence>,
    host,
  );
}

export function ToastView({
  message,
  type = 'info',
  tone = 'default',
  icon,
  action,
  ondismiss,
  position,
}: ToastBody & { position: 'absolute' | 'fixed' }) {
  useReducedMotion(); // a change redraws the toast, with the motion that holds then
  const isViewActive = use(ViewActiveContext);
  const isPresent = useIsPresent();
  const isDark = tone === 'dark';
  const { Icon, className } = TOAST_TYPE_STYLES[type];
  return (
    <motion.div
      {...itemMotion()}
      role={isDark ? 'status' : 'alert'}
      className={classNames('toast', isDark ? 'toast-dark' : className, position === 'fixed' && 'toast-fixed')}
      hidden={!isViewActive}
      inert={!isViewActive || !isPresent}
    >
      {isDark ? icon : <Icon />}
      <span>{message}</span>
      {action && (
        <button
          type="button"
          className={isDark ? undefined : 'button-link'}
          onClick={() => {
            action.onAction();
            ondismiss();
          }}
        >
          {action.label}
        </button>
      )}
      {!isDark && <IconButton label="Dismiss" icon={<X />} onClick={ondismiss} />}
    </motion.div>
  );
}
