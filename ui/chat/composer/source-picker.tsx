/*
 * Shows a popover in which the user picks what goes with the next message. SourcePicker keeps the
 * current page in state and renders the menu, the tab chooser or the profile chooser. A menu row
 * turns the page, calls onFiles or hands a chip up; a file request or a chip also closes the
 * popover. Chips that are already attached come in as props, and their ids preselect entries when
 * a chooser opens.
 */
import { Box, CalendarClock, ChevronRight, Globe, LayoutPanelLeft, Paperclip, Search, UserRound } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useStore } from 'zustand';
import { inputClass } from '../../kit/index.ts';
import { AppsStore } from '../../shell/apps-store.ts';
import { isHiddenApp } from '../../shell/hidden-apps.ts';
import type { WorkspaceTab } from '../../workspace/pane-tabs.ts';
import { ComposerPopover } from './composer-popover.tsx';
import { ProfileDetailsChooser } from './profile-details-chooser.tsx';
import type { SourceChip } from './source-chips.ts';
import { WorkspaceTabsChooser } from './workspace-tabs-chooser.tsx';

type Page = 'menu' | 'tabs' | 'profile';

const PAGE_NAMES: Record<Page, string> = {
  menu: 'Add a source',
  tabs: 'Workspace tabs',
  profile: 'Profile details',
};

interface SourcePickerProps {
  tabs: WorkspaceTab[];
  chips: SourceChip[];
  onFiles(): void;
  onChip(chip: SourceChip): void;
  onClose(): void;
}

/** What the next message can point the AI at. Whatever is chosen closes it. */
export function SourcePicker({ tabs, chips, onFiles, onChip, onClose }: SourcePickerProps) {
  const [page, setPage] = useState<Page>('menu');
  // Shared by all three pages, so a chip from the menu and one from a chooser take the same path:
  // handed to the parent first, then the popover closes.
  const choose = (chip: SourceChip) => {
    onChip(chip);
    onClose();
  };
  const back = () => setPage('menu');
  const tabsChip = chips.find((chip) => chip.kind === 'tabs');
  const profileChip = chips.find((chip) => chip.kind === 'profile');
  return (
    <ComposerPopover label={PAGE_NAMES[page]} className="sources" onClose={onClose}>
      {page === 'menu' && (
        <SourceMenu
          tabCount={tabs.length}
          onFiles={() => {
            onFiles();
            onClose();
          }}
          onPage={setPage}
          onChip={choose}
        />
      )}
      {page === 'tabs' && (
        <WorkspaceTabsChooser
          tabs={tabs}
          chosenIds={tabsChip?.tabs.map(({ id }) => id) ?? []}
          onBack={back}
          onChip={choose}
        />
      )}
      {page === 'profile' && (
        <ProfileDetailsChooser
          chosenIds={profileChip?.fields.map(({ id }) => id) ?? []}
          onBack={back}
          onChip={choose}
        />
      )}
    </ComposerPopover>
  );
}

interface SourceRow {
  /**
   * Must be unique in the list. App rows carry the prefix app: so that an app with the id web
   * cannot clash with the fixed web row.
   */
  key: string;
  icon: ReactNode;
  title: string;
  detail: string;
  /**
   * A row with a note also gets the arrow, so set it for rows that open another page.
   */
  note?: string;
  choose(): void;
}

interface SourceMenuProps {
  tabCount: number;
  onFiles(): void;
  onPage(page: Page): void;
  onChip(chip: SourceChip): void;
}

export function SourceMenu({ tabCount, onFiles, onPage, onChip }: SourceMenuProps) {
  const [search, setSearch] = useState('');
  // Selects the stored array as it is and filters it below. A selector that built a new array
  // would look changed at each store update.
  const apps = useStore(AppsStore, ({ apps }) => apps);
  const rows: SourceRow[] = [
    {
      key: 'files',
      icon: <Paperclip />,
      title: 'Add photos and files',
      detail: 'From this computer, or paste them in',
      choose: onFiles,
    },
    {
      key: 'tabs',
      icon: <LayoutPanelLeft />,
      title: 'Workspace tabs',
      detail: 'A page, app or file you have open',
      note: `${tabCount} open`,
      // Turning the page unmounts the menu, so a typed search is gone when the user comes back.
      choose: () => onPage('tabs'),
    },
    ...(isHiddenApp('profile')
      ? []
      : [
          {
            key: 'profile',
            icon: <UserRound />,
            title: 'Profile',
            detail: 'Your saved details',
            note: 'Hidden from the AI',
            choose: () => onPage('profile'),
          },
        ]),
    {
      key: 'web',
      icon: <Globe />,
      title: 'Web search',
      detail: 'Look things up on the web',
      choose: () => onChip({ kind: 'web' }),
    },
    ...apps
      .filter(({ id, state, source }) => state === 'ready' && id !== 'chat' && source !== 'bundled')
      .map(({ id, name }) => ({
        key: `app:${id}`,
        icon: <Box />,
        title: name,
        detail: 'Mini app',
        choose: () => onChip({ kind: 'app', id, name }),
      })),
    {
      key: 'schedule',
      icon: <CalendarClock />,
      title: 'Schedules',
      detail: 'Run this message on a schedule',
      choose: () => onChip({ kind: 'schedule' }),
    },
  ];
  // An empty search matches every row. " TAB " becomes "tab", which finds Workspace tabs.
  const wanted = search.trim().toLocaleLowerCase();
  // The note is left out of the match, so "hidden" does not find the Profile row by its note.
  const shown = rows.filter(({ title, detail }) => `${title} ${detail}`.toLocaleLowerCase().includes(wanted));
  return (
    <>
      <ul className="source-rows">
        {shown.map(({ key, icon, title, detail, note, choose }) => (
          <li key={key}>
            <button type="button" className="menu-item" onClick={choose}>
              {icon}
              <span className="row-text">
                <b className="row-title ellipsis">{title}</b>
                <span className="row-line">{detail}</span>
              </span>
              {note && <small className="muted">{note}</small>}
              {note && <ChevronRight />}
            </button>
          </li>
        ))}
      </ul>
      {shown.length === 0 && <p className="small muted">No sources match.</p>}
      <div className="field-with-icon">
        <Search />
        <input
          ref={focusInPlace}
          className={inputClass}
          aria-label="Search sources"
          placeholder="Type to search sources and files"
          value={search}
          onChange={(event) => setSearch(event.target.value)}
        />
      </div>
      <p className="footnote">Access settings apply to every source.</p>
    </>
  );
}

/**
 * Defined outside the component so that the ref is the same function on each render. React then
 * calls it when the field mounts, not after each keystroke, and with null when the field goes,
 * hence the optional call.
 */
const focusInPlace = (field: HTMLInputElement | null) => field?.focus({ preventScroll: true });
