import { PanelLeftClose } from 'lucide-react';
import { createContext, type ReactNode, useContext } from 'react';
import { setNavHidden } from './layout-store.ts';

/** What the hide button of an app's navigation column does. */
export const AppNavHideContext = createContext<() => void>(() => setNavHidden(true));

const SHOW_ID = 'show-app-nav';
const HIDE_ID = 'hide-app-nav';

/** The button that takes the place of the pressed one is there after the next frame. */
const focusNext = (id: string) => requestAnimationFrame(() => document.getElementById(id)?.focus());

/** The head of an app's navigation column. */
export function AppNavHeader({ title, children }: { title: string; children?: ReactNode }) {
  const hide = useContext(AppNavHideContext);
  return (
    <header className="app-nav-head">
      <button
        type="button"
        id={HIDE_ID}
        className="button button-ghost button-small button-icon"
        aria-label={`Hide ${title}`}
        title={`Hide ${title} (⌘⇧E)`}
        onClick={() => {
          hide();
          focusNext(SHOW_ID);
        }}
      >
        <PanelLeftClose aria-hidden />
      </button>
      <b className="ellipsis">{title}</b>
      {children}
    </header>
  );
}

export function AppNavShowButton({ name, onShow }: { name: string; onShow(): void }) {
  return (
    <button
      type="button"
      id={SHOW_ID}
      className="button button-ghost button-small button-icon"
      aria-label={`Show ${name}`}
      title={`Show ${name} (⌘⇧E)`}
      onClick={() => {
        onShow();
        focusNext(HIDE_ID);
      }}
    >
      <PanelLeftClose aria-hidden />
    </button>
  );
}
