import { type ReactNode, useEffect, useId, useRef } from 'react';
import { hideBrowserViewsUnder } from '../../kit/browser-views-hidden.ts';
import { Button, ignoreDoubleClick, moveFocusInto } from '../../kit/index.ts';

/** Under the right end of the title bar, over whatever the page shows. */
export function ActivityPopover({ title, onClose, children }: { title: string; onClose(): void; children: ReactNode }) {
  const titleId = useId();
  const panel = useRef<HTMLDivElement>(null);
  useEffect(() => hideBrowserViewsUnder(panel.current!), []);
  useEffect(() => moveFocusInto(panel.current!), []);
  return (
    <div
      ref={panel}
      role="dialog"
      aria-labelledby={titleId}
      tabIndex={-1}
      className="popover activity"
      onKeyDown={({ key }) => key === 'Escape' && onClose()}
      onClickCapture={ignoreDoubleClick} // what was answered or has ended leaves the list, and the next one moves up
    >
      <div className="activity-head">
        <h2 id={titleId}>{title}</h2>
        <Button variant="ghost" size="sm" onClick={onClose}>
          Close
        </Button>
      </div>
      {children}
    </div>
  );
}
