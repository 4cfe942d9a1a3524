import { ArrowLeft } from 'lucide-react';
import type { ReactNode } from 'react';
import { IconButton } from '../../kit/index.ts';

/** The head of a page behind the menu of sources. */
export function ChooserHead({ title, note, onBack }: { title: string; note: string | undefined; onBack(): void }) {
  return (
    <header className="chooser-head">
      <IconButton label="Back to sources" icon={<ArrowLeft />} onClick={onBack} />
      <h2>{title}</h2>
      {note && <small className="muted">{note}</small>}
    </header>
  );
}

export function ChooserRow({
  isChosen,
  onToggle,
  children,
}: {
  isChosen: boolean;
  onToggle(): void;
  children: ReactNode;
}) {
  return (
    <li>
      <label className="menu-item">
        <input type="checkbox" className="check" checked={isChosen} onChange={onToggle} />
        {children}
      </label>
    </li>
  );
}

/** Takes an id out of the list, or puts it in. */
export function toggled(ids: string[], id: string): string[] {
  return ids.includes(id) ? ids.filter((it) => it !== id) : [...ids, id];
}
