import { type ReactNode, type Ref, useEffect, useRef } from 'react';
import { moveFocusInto } from '../kit/index.ts';

/** A panel that slides in over the screen, below the title bar. */
export function ShellLayer({
  ref,
  side,
  closeName,
  onClose,
  children,
}: {
  ref?: Ref<HTMLDivElement>;
  side: 'left' | 'right';
  closeName: string;
  onClose(): void;
  children: ReactNode;
}) {
  const panel = useRef<HTMLDivElement>(null);
  useEffect(() => moveFocusInto(panel.current!), []);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape closes it wherever the focus lies inside
    <div ref={ref} className="layer" onKeyDown={({ key }) => key === 'Escape' && onClose()}>
      <button type="button" className="layer-backdrop" aria-label={closeName} onClick={onClose} />
      <div ref={panel} className={`layer-panel layer-${side}`} tabIndex={-1}>
        {children}
      </div>
    </div>
  );
}
