import { useEffect, useRef, useState } from 'react';
import { callPlatform } from '../bridge/calls.ts';
import { followCover, isCovered } from '../kit/browser-views-hidden.ts';
import { followBox } from '../shell/follow-box.ts';
import { BrowserHostPublisher } from './browser-host-publisher.ts';

/** The box over which main lays the web page. */
export function BrowserViewport({
  owner,
  resourceId,
  tabId = null,
}: {
  owner: string;
  resourceId: string | null;
  tabId?: string | null;
}) {
  const element = useRef<HTMLDivElement>(null);
  const [publisher, setPublisher] = useState<BrowserHostPublisher | null>(null);

  useEffect(() => {
    const made = new BrowserHostPublisher(owner);
    setPublisher(made);
    return () => made.release();
  }, [owner]);

  useEffect(() => {
    if (!publisher) return;
    const shown = { resourceId, tabId };
    if ((resourceId ?? tabId) === null) return void publisher.publish(null, shown);
    return followBox(element.current!, (box) => void publisher.publish(box, shown));
  }, [publisher, resourceId, tabId]);

  useEffect(() => {
    const place = element.current!; // a menu over the page may go in the same moment as the page
    const tell = () => {
      const entry = isCovered(place) ? 'browser.viewsHide' : 'browser.viewsShow';
      callPlatform(entry, {}).catch(() => {}); // a later call puts it right
    };
    tell(); // the last viewport may have gone while something lay over it
    return followCover(place, tell);
  }, []);

  return <div className="web-page" ref={element} />;
}
