import { ChevronDown } from 'lucide-react';
import { Children, type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { Link } from 'react-router';
import { IconButton } from '../kit/index.ts';

const SCROLL_STEP = 144;

/** The apps in the sidebar, and below them the way to those that have no room. */
export function RailApps({ collapsed, children }: { collapsed: boolean; children: ReactNode }) {
  const list = useRef<HTMLDivElement>(null);
  const [hasMore, setHasMore] = useState(false);
  const count = Children.count(children);

  const measure = () => {
    const { scrollHeight, clientHeight, scrollTop } = list.current!;
    setHasMore(scrollHeight - clientHeight > 1 && scrollHeight - clientHeight - scrollTop > 1);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these changes what there is to scroll
  useLayoutEffect(() => {
    const resizes = new ResizeObserver(measure); // measures at once, too
    resizes.observe(list.current!);
    return () => resizes.disconnect();
  }, [count, collapsed]);

  return (
    <>
      <div ref={list} className="rail-apps" onScroll={measure}>
        {children}
      </div>
      {hasMore && !collapsed && (
        <div className="rail-more">
          <Link to="/apps">All {count} apps</Link>
          <IconButton
            label="Scroll for more"
            icon={<ChevronDown />}
            onClick={() => list.current?.scrollBy({ top: SCROLL_STEP, behavior: 'smooth' })}
          />
        </div>
      )}
    </>
  );
}
