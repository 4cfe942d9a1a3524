import { Box, File, Globe, ListTodo, type LucideIcon } from 'lucide-react';
import { Menu } from '../kit/index.ts';

type Addition = 'tasks' | 'app-picker' | 'new-tab' | 'file-picker';

const ITEMS: { addition: Addition; name: string; Icon: LucideIcon }[] = [
  { addition: 'tasks', name: 'Tasks', Icon: ListTodo },
  { addition: 'app-picker', name: 'Open mini app', Icon: Box },
  { addition: 'new-tab', name: 'Web page', Icon: Globe },
  { addition: 'file-picker', name: 'File', Icon: File },
];

/** What else the pane can show, below the button that opened it. */
export function AddMenu({
  hasTasks,
  onAdd,
  onClose,
  onCancel,
}: {
  hasTasks: boolean;
  onAdd(addition: Addition): void;
  /** The focus moves on by itself. */
  onClose(): void;
  /** The focus goes back to where the menu was opened. */
  onCancel(): void;
}) {
  return (
    <>
      <button type="button" className="menu-layer" aria-label="Close workspace menu" tabIndex={-1} onClick={onCancel} />
      <Menu aria-label="Add to workspace" className="add-menu" onClose={onClose} onCancel={onCancel}>
        {ITEMS.filter(({ addition }) => hasTasks || addition !== 'tasks').map(({ addition, name, Icon }) => (
          <button key={addition} type="button" role="menuitem" className="menu-item" onClick={() => onAdd(addition)}>
            <Icon />
            {name}
          </button>
        ))}
      </Menu>
    </>
  );
}
