import { Menu, PanelRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { useStore } from 'zustand';
import { classNames, IconButton } from '../kit/index.ts';
import { RemoteAccessIndicator } from '../remote/remote-access-indicator.tsx';
import { ActiveScriptsButton, PendingRequestsButton, SourceReviewNotice } from './activity/index.ts';
import { FullscreenStore } from './fullscreen-store.ts';
import type { WorkspacePlace } from './workspace-place.ts';

interface Openable {
  isOpen: boolean;
  setOpen(isOpen: boolean): void;
}

/** Also the strip by which the user moves the window. */
export function TitleBar({
  drawer,
  workspace,
  isNarrow,
}: {
  /** Where the sidebar has no place of its own. */
  drawer: Openable | null;
  workspace: WorkspacePlace | null;
  /** Whether the workspace lies over the page. */
  isNarrow: boolean;
}) {
  const isFullscreen = useStore(FullscreenStore);
  return (
    <header className={classNames('title-bar', !isFullscreen && windowButtonsClass())}>
      {drawer && <ToggleButton {...drawer} names={['Open navigation menu', 'Close navigation menu']} icon={<Menu />} />}
      <span className="space" />
      <RemoteAccessIndicator />
      <SourceReviewNotice />
      <ActiveScriptsButton />
      <PendingRequestsButton />
      {workspace && (
        <ToggleButton
          isOpen={workspace.place !== 'hidden'}
          setOpen={workspace.setOpen}
          names={['Open workspace', isNarrow ? 'Close workspace' : 'Collapse workspace']}
          icon={<PanelRight />}
        />
      )}
    </header>
  );
}

/** The system draws the window's own buttons over the title bar on macOS and Windows. */
function windowButtonsClass(): string | false {
  if (navigator.userAgent.includes('Macintosh')) return 'window-buttons-left';
  return navigator.userAgent.includes('Windows') && 'window-buttons-right';
}

function ToggleButton({
  isOpen,
  setOpen,
  names: [openName, closeName],
  icon,
}: Openable & { names: [open: string, close: string]; icon: ReactNode }) {
  const name = isOpen ? closeName : openName;
  return <IconButton label={name} icon={icon} aria-expanded={isOpen} onClick={() => setOpen(!isOpen)} />;
}
