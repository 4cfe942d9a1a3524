import { Menu, PanelRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { useStore } from 'zustand';
import { buttonClass } from '../kit/index.ts';
import { ActiveScriptsButton, PendingRequestsButton, SourceReviewNotice } from './activity/index.ts';
import { FullscreenStore } from './fullscreen-store.ts';

interface Toggle {
  isOpen: boolean;
  onToggle(): void;
}

/** Also the strip by which the user moves the window. */
export function TitleBar({
  drawer,
  workspace,
}: {
  /** Where the sidebar has no place of its own. */
  drawer: Toggle | null;
  /** Where the screen has a workspace. */
  workspace: (Toggle & { closeName: string }) | null;
}) {
  const isFullscreen = useStore(FullscreenStore);
  return (
    <header className={`title-bar ${isFullscreen ? '' : windowButtonsClass()}`}>
      {drawer && (
        <ToggleButton {...drawer} name={drawer.isOpen ? 'Close navigation menu' : 'Open navigation menu'}>
          <Menu aria-hidden />
        </ToggleButton>
      )}
      <span className="space" />
      <SourceReviewNotice />
      <ActiveScriptsButton />
      <PendingRequestsButton />
      {workspace && (
        <ToggleButton {...workspace} name={workspace.isOpen ? workspace.closeName : 'Open workspace'}>
          <PanelRight aria-hidden />
        </ToggleButton>
      )}
    </header>
  );
}

/** The system draws the window's own buttons over the title bar on macOS and Windows. */
function windowButtonsClass(): string {
  if (navigator.userAgent.includes('Macintosh')) return 'window-buttons-left';
  return navigator.userAgent.includes('Windows') ? 'window-buttons-right' : '';
}

function ToggleButton({ isOpen, onToggle, name, children }: Toggle & { name: string; children: ReactNode }) {
  return (
    <button
      type="button"
      className={buttonClass('ghost', 'sm', 'button-icon')}
      aria-label={name}
      title={name}
      aria-expanded={isOpen}
      onClick={onToggle}
    >
      {children}
    </button>
  );
}
