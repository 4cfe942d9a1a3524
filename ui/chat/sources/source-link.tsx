import { Link } from 'lucide-react';
import { type MouseEvent, useRef, useState } from 'react';
import { sourceUrl } from '../../../src/shared/chat/search.ts';
import { showWorkspace } from '../../shell/layout-store.ts';
import { clearWorkspaceFile, showInPane } from '../../workspace/pane-stores.ts';
import { workspaceStore } from '../../workspace/workspace-store.ts';
import { PrivateText } from '../private-text.tsx';

const RIGHT_BUTTON = 2;

export interface SourceLinkProps {
  url: string;
  title: string;
  workspaceKey: string | null;
  /** Told when the page is on its way to the workspace. */
  onOpen?: (() => void) | undefined;
  /** A phrase within an answer. */
  inline?: boolean;
  /** Title and host on one line. */
  compact?: boolean;
}

/** The address of a web page, as every chat screen shows it. It opens in the workspace, never in the window itself. */
export function SourceLink({ url, title, workspaceKey, onOpen, inline = false, compact = false }: SourceLinkProps) {
  const { open, isOpening, hasFailed } = useOpenSource(workspaceKey, onOpen);
  const address = sourceUrl(url);
  if (!address) return <PrivateText text={title} />;

  const follow = (event: MouseEvent) => {
    if (event.button === RIGHT_BUTTON) return;
    event.preventDefault();
    void open(address);
  };
  const look = inline ? 'citation' : compact ? 'source source-compact' : 'source';
  return (
    <>
      <a
        href={address}
        className={look}
        title={inline ? 'Open the recorded source quote' : address}
        aria-disabled={isOpening || !workspaceKey}
        onClick={follow}
        onAuxClick={follow}
      >
        {inline ? (
          <PrivateText text={title} />
        ) : (
          <>
            {!compact && <Link />}
            <b>
              <PrivateText text={title} />
            </b>
            <small>{new URL(address).hostname}</small>
          </>
        )}
      </a>
      {hasFailed && (
        <span className="source-error" role="alert">
          Could not open this source. Try again.
        </span>
      )}
    </>
  );
}

function useOpenSource(key: string | null, onOpen: (() => void) | undefined) {
  const [isOpening, setOpening] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  const isBusy = useRef(false); // a second click can come before the next render

  async function open(address: string): Promise<void> {
    if (!key || isBusy.current) return;
    isBusy.current = true;
    setOpening(true);
    setFailed(false);
    uncoverPage(key);
    onOpen?.();
    try {
      await workspaceStore.openPage(key, address, null); // ends only once the page has loaded
    } catch {
      setFailed(true);
    } finally {
      isBusy.current = false;
      setOpening(false);
    }
  }

  return { open, isOpening, hasFailed };
}

/** Makes room for the selected page in the pane. An open file goes; a mini app stays behind it, with what was typed there. */
function uncoverPage(key: string): void {
  showInPane(key, { view: 'selection' });
  clearWorkspaceFile();
  showWorkspace(key);
}
