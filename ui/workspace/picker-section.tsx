import { ArrowLeft, Search } from 'lucide-react';
import type { ReactNode } from 'react';
import { IconButton, inputClass } from '../kit/index.ts';

/** A list in the pane that something is picked from, with its way back and its search. */
export function PickerSection({
  label,
  title,
  searchName,
  placeholder,
  search,
  onSearch,
  onEnter,
  onBack,
  children,
}: {
  label: string;
  title: string;
  searchName: string;
  placeholder: string;
  search: string;
  onSearch(text: string): void;
  onEnter?(): void;
  onBack(): void;
  children: ReactNode;
}) {
  return (
    <section className="pane-body" aria-label={label}>
      <header className="pane-head">
        <IconButton label="Back" icon={<ArrowLeft />} onClick={onBack} />
        <h2>{title}</h2>
      </header>
      <form
        className="field-with-icon"
        onSubmit={(event) => {
          event.preventDefault();
          onEnter?.();
        }}
      >
        <Search />
        <input
          className={inputClass}
          aria-label={searchName}
          placeholder={placeholder}
          value={search}
          // biome-ignore lint/a11y/noAutofocus: the picker was opened to look for something
          autoFocus
          spellCheck={false}
          onChange={(event) => onSearch(event.target.value)}
        />
      </form>
      {children}
    </section>
  );
}

/** Whether a name or path holds what was searched for, in any letter case. */
export function matchesSearch(text: string, search: string): boolean {
  return text.toLowerCase().includes(search.toLowerCase());
}
