import { createStore } from 'zustand/vanilla';
import { callPlatform } from '../bridge/calls.ts';

/** Whether something of the page lies where native views would cover it. */
export const BrowserViewsHiddenStore = createStore<boolean>(() => false);

export const setBrowserViewsHidden = (flag: boolean) => BrowserViewsHiddenStore.setState(flag);

/** A hold that hides with its first holder and shows again when the last one has let go. */
export function refCountedHide({ hide, show }: { hide(): void; show(): void }): () => () => void {
  let holds = 0;
  return () => {
    if (holds++ === 0) hide();
    let isHeld = true;
    return () => {
      if (!isHeld) return;
      isHeld = false;
      if (--holds === 0) show();
    };
  };
}

/** Native views lie above the page. Whatever of the page must be seen over them holds this while it is open. */
export const hideBrowserViewsWhileOpen = refCountedHide({
  hide() {
    setBrowserViewsHidden(true);
    callPlatform('browser.viewsHide', {}).catch(() => {}); // a later call puts it right
  },
  show() {
    setBrowserViewsHidden(false);
    callPlatform('browser.viewsShow', {}).catch(() => {});
  },
});
