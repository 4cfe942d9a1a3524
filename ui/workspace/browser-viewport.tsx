import { useEffect, useRef, useState } from 'react';
import { boxOf, followBox } from '../shell/follow-box.ts';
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
    let published = '';
    return followBox(element.current!, () => {
      const box = (resourceId ?? tabId) === null ? null : boxOf(element.current!);
      const place = JSON.stringify(box);
      if (place === published) return; // what scrolled does not move the page; most often it is the chat
      published = place;
      void publisher.publish(box, { resourceId, tabId });
    });
  }, [publisher, resourceId, tabId]);

  return <div className="web-page" ref={element} />;
}
