/*
 * Runs a page that shows one label at a time. Labels arrive through the `railOverlay` bridge and
 * are drawn at once; what the pointer and the Escape key do goes back under the id of the current
 * label. `ready` is called last, when the listeners are in place.
 */
import '@fontsource-variable/dm-sans';
import '../styles/tokens.css';
import '../styles/base.css';
import '../styles/rail-flyout.css';
import './rail-overlay.css';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import type { RailOverlayLabel } from '../../src/shared/interface/rail-overlay.ts';
import { RailLabel } from './rail-label.tsx';

type Action = 'rendered' | 'enter' | 'leave' | 'activate' | 'dismiss';

/** What the bridge script of this page offers. */
declare const railOverlay: {
  listen(callback: (label: RailOverlayLabel) => void): () => void;
  send(id: string, action: Action): void;
  ready(): void;
};

const root = createRoot(document.body);
/**
 * Empty until the first label arrives, and until then `tell` sends nothing.
 */
let current = '';
let isPointerInside = false;

function tell(action: Action): void {
  if (current) railOverlay.send(current, action);
}

/** Told once a label: the pointer's every move would say the same. */
function enter(): void {
  if (isPointerInside) return;
  isPointerInside = true;
  tell('enter');
}

railOverlay.listen(async (label) => {
  // A new label must report `enter` afresh, while an update under the same id must not repeat it.
  if (label.id !== current) isPointerInside = false;
  current = label.id;
  document.documentElement.className = label.dark ? 'dark' : 'light';
  flushSync(() => root.render(<RailLabel label={label} onEnter={enter} onActivate={() => tell('activate')} />));
  await document.fonts.ready; // main measures the window for the final size
  // Another label may have arrived during the wait; then the older one stays silent.
  if (current === label.id) tell('rendered');
});
document.documentElement.addEventListener('pointerleave', () => {
  isPointerInside = false;
  tell('leave');
});
document.addEventListener('keydown', ({ key }) => {
  if (key === 'Escape') tell('dismiss');
});
railOverlay.ready();
