/*
 * Lets the user tick open workspace tabs and attach them as one chip. Ticks live in local state
 * and reach the parent when the button is pressed; going back drops them.
 */
import { useState } from 'react';
import { Button } from '../../kit/index.ts';
import type { WorkspaceTab } from '../../workspace/pane-tabs.ts';
import { TAB_KIND_ICONS } from '../../workspace/tab-kind-icons.ts';
import { counted } from '../counted.ts';
import { ChooserHead, ChooserRow, toggled } from './chooser.tsx';
import type { SourceChip } from './source-chips.ts';

interface WorkspaceTabsChooserProps {
  tabs: WorkspaceTab[];
  chosenIds: string[];
  onBack(): void;
  onChip(chip: SourceChip): void;
}

export function WorkspaceTabsChooser({ tabs, chosenIds, onBack, onChip }: WorkspaceTabsChooserProps) {
  // The prop is read on mount alone; later changes to chosenIds do not alter the ticks.
  const [ids, setIds] = useState(chosenIds);
  // Goes through the open tabs, so a ticked tab that has since closed drops out and the order is
  // that of the workspace. Ticks a and b with open tabs b and c give b alone, and the button
  // counts 1 tab.
  const chosen = tabs.filter(({ id }) => ids.includes(id));
  return (
    <>
      <ChooserHead title="Workspace tabs" note={`${tabs.length} open`} onBack={onBack} />
      <ul className="source-rows">
        {tabs.map(({ id, kind, title, detail }) => {
          const Icon = TAB_KIND_ICONS[kind];
          return (
            <ChooserRow key={id} isChosen={ids.includes(id)} onToggle={() => setIds(toggled(ids, id))}>
              <Icon />
              <span className="row-text">
                <b className="row-title ellipsis">{title}</b>
                <span className="row-line">{detail}</span>
              </span>
            </ChooserRow>
          );
        })}
      </ul>
      <p className="small muted">The AI reads these tabs. Hidden details stay hidden.</p>
      <Button
        variant="primary"
        size="sm"
        disabled={chosen.length === 0}
        onClick={() =>
          onChip({
            kind: 'tabs',
            tabs: chosen.map(({ id, title, detail, url }) => ({ id, title, detail: url ?? detail })),
          })
        }
      >
        Attach {counted(chosen.length, 'tab')}
      </Button>
    </>
  );
}
