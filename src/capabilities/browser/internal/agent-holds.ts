import type { Page, Power, Undo } from '../../../shell/types.ts';

export interface AgentHolds {
  /** Keeps an unseen page at full speed, and the computer awake if the user allows it, until undone. */
  hold(page: Page): Undo;
  /** The user's setting. */
  setKeepAwake(enabled: boolean): void;
}

export function createAgentHolds(power: Pick<Power, 'keepAwake'>): AgentHolds {
  const counts = new Map<Page, number>();
  let isWanted = true;
  let letSleep: Undo | null = null;

  const update = () => {
    const isNeeded = isWanted && counts.size > 0;
    if (isNeeded) letSleep ??= power.keepAwake();
    else {
      letSleep?.();
      letSleep = null;
    }
  };
  return {
    hold(page) {
      if (!counts.has(page)) page.setThrottling(false);
      counts.set(page, (counts.get(page) ?? 0) + 1);
      update();
      let isHeld = true;
      return () => {
        if (!isHeld) return;
        isHeld = false;
        const left = counts.get(page)! - 1;
        if (left > 0) counts.set(page, left);
        else {
          counts.delete(page);
          if (!page.isDestroyed) page.setThrottling(true);
        }
        update();
      };
    },
    setKeepAwake(enabled) {
      isWanted = enabled;
      update();
    },
  };
}
