/*
 * Closes the onboarding with a choice of where to go first, and marks it complete only once that
 * page's address is current. A click stores the chosen path and navigates; when the location
 * matches the stored path, an effect calls the completing action. The buttons stay disabled in
 * between, and a failed call enables them again.
 */
import { Check, LayoutGrid, type LucideIcon, Smartphone, UserRound } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { useStore } from 'zustand';
import { AccessStateStore, startAccessState } from '../access/access-state-store.ts';
import { aiConnections } from '../access/ai-providers.ts';
import { onboardingActions } from '../app/onboarding-store.ts';
import { UiLogger } from '../app/ui-logger.ts';
import { Button } from '../kit/index.ts';
import { isHiddenApp } from '../shell/hidden-apps.ts';

interface NextStep {
  title: string;
  line: string;
  action: string;
  /**
   * Compared with the router's pathname as it stands, so it must be a bare path: with a query or a
   * hash it would not match, and the completing call would not be made.
   */
  path: string;
  Icon: LucideIcon;
  tone: string;
}

const NEXT_STEPS: NextStep[] = [
  {
    title: 'Link your phone',
    line: 'Chat and watch your desktop from the Zivra phone app',
    action: 'Set up',
    path: '/remote-access',
    Icon: Smartphone,
    tone: 'tone-accent',
  },
  {
    title: 'Get apps',
    line: 'Add mini apps from the Marketplace',
    action: 'Browse',
    path: '/apps/marketplace',
    Icon: LayoutGrid,
    tone: 'tone-purple',
  },
  {
    title: 'Add your profile',
    line: 'Details Zivra may use for you, kept on this computer',
    action: 'Add',
    path: '/apps/profile/main',
    Icon: UserRound,
    tone: 'tone-green',
  },
];

const log = UiLogger('onboarding');

export function ReadyStep() {
  const navigate = useNavigate();
  const access = useStore(AccessStateStore, ({ state }) => state);
  // The first connection's name, or undefined without one; the sentence about it is then left out.
  const firstName = aiConnections(access)[0]?.name;
  const { pathname } = useLocation();
  const [chosenPath, setChosenPath] = useState<string | null>(null);
  const isBusy = chosenPath !== null;
  const isThere = chosenPath === pathname;
  useEffect(startAccessState, []);

  function finish(path: string) {
    setChosenPath(path);
    // Replacing the history entry keeps the back button from returning to this screen.
    navigate(path, { replace: true });
  }

  // The shell comes with the answer, and must find the new address or it opens the chat.
  useEffect(() => {
    if (!isThere) return;
    // After a failure the address is already the chosen one. Clearing the path turns isThere
    // false, so a second click on the same choice turns it true and runs this effect again.
    onboardingActions.complete().catch(() => {
      log.warn('onboarding complete failed');
      setChosenPath(null);
    });
  }, [isThere]);

  // The step of a hidden app is dropped: '/apps/profile/main' is tested as 'profile', while
  // '/remote-access' does not match the pattern and is tested as an empty string.
  return (
    <>
      <span className="tile round tone-green">
        <Check />
      </span>
      <h2>You are ready</h2>
      {access && (
        <p className="muted">
          {firstName && `${firstName} is connected. `}These are optional, and you can do them any time.
        </p>
      )}
      <ul className="list">
        {NEXT_STEPS.filter(({ path }) => !isHiddenApp(/^\/apps\/([^/]+)/.exec(path)?.[1] ?? '')).map(
          ({ title, line, action, path, Icon, tone }) => (
            <li key={path} className="row">
              <span className={`tile ${tone}`}>
                <Icon />
              </span>
              <span className="row-text">
                <b className="row-title">{title}</b>
                <span className="row-line">{line}</span>
              </span>
              <button
                type="button"
                className="button-link"
                aria-label={`${action}: ${title}`}
                disabled={isBusy}
                onClick={() => finish(path)}
              >
                {action}
              </button>
            </li>
          ),
        )}
      </ul>
      <Button variant="primary" className="button-wide" disabled={isBusy} onClick={() => finish('/chat')}>
        Start chatting
      </Button>
    </>
  );
}
