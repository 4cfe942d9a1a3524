export { Badge, type BadgeTone } from './badge.tsx';
export { Button } from './button.tsx';
export {
  buttonClass,
  classNames,
  dialogPanelClass,
  inputClass,
  labelClass,
} from './classes.ts';
export { ConfirmDialog } from './confirm-dialog.tsx';
export { ignoreDoubleClick } from './double-click.ts';
export { useIgnoreEarlyClick } from './early-click.ts';
export { catchLostFocus, FOCUSABLE_SELECTOR, focusFirstIn, moveFocusInto } from './focus.ts';
export { IconButton } from './icon-button.tsx';
export { useIsMounted } from './is-mounted.ts';
export { Failure, Loading } from './load-states.tsx';
export { Menu } from './menu.tsx';
export { Modal } from './modal.tsx';
export {
  itemMotion,
  MOTION_EASE,
  MOTION_SPRING,
  MotionPage,
  MotionRoot,
  SelectionIndicator,
  useReducedMotion,
} from './motion.tsx';
export { onPressOutside } from './press-outside.ts';
export { SectionCard } from './section-card.tsx';
export { SegmentedControl } from './segmented-control.tsx';
export { Spinner } from './spinner.tsx';
export { type Status, StatusDot } from './status-dot.tsx';
export { Switch } from './switch.tsx';
export { TOAST_TYPE_STYLES, Toast, ToastView } from './toast.tsx';
export { Wordmark } from './wordmark.tsx';
