import { PanelLeftClose, PanelLeftOpen } from 'lucide-react';
import { createContext, type ReactNode, useContext } from 'react';
import { IconButton } from '../kit/index.ts';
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
      <IconButton
        id={HIDE_ID}
        label={`Hide ${title}`}
        title={`Hide ${title} (⌘⇧E)`}
        icon={<PanelLeftClose />}
        onClick={() => {
          hide();
          focusNext(SHOW_ID);
        }}
      />
      <b className="ellipsis">{title}</b>
      {children}
    </header>
  );
}

export function AppNavShowButton({ name, onShow }: { name: string; onShow(): void }) {
  return (
    <IconButton
      id={SHOW_ID}
      label={`Show ${name}`}
      title={`Show ${name} (⌘⇧E)`}
      icon={<PanelLeftOpen />}
      onClick={() => {
        onShow();
        focusNext(HIDE_ID);
      }}
    />
  );
}
