import { AppWindow, File, Globe, ListTodo, type LucideIcon, Plus, X } from 'lucide-react';
import { type ComponentProps, type ReactNode, type Ref, useEffect, useId, useRef } from 'react';
import { IconButton, SelectionIndicator, Spinner } from '../kit/index.ts';

export interface StripTab {
  id: string;
  title: string;
  /** Chooses the icon. */
  kind?: string;
  active?: boolean;
  loading?: boolean;
  /** Settles once the tab is gone, or stays. */
  onClose?: () => void | Promise<void>;
  closeLabel?: string;
  closeDisabled?: boolean;
  /** More attributes of the tab's button. */
  attrs?: ComponentProps<'button'>;
}

const NEAREST = { block: 'nearest', inline: 'nearest' } as const;

const ICONS: Record<string, LucideIcon> = { tasks: ListTodo, job: ListTodo, file: File, app: AppWindow };

export function TabStrip({
  tabs,
  onSelect,
  onNewTab,
  newTabButtonRef,
  label = 'Tabs',
  actions,
}: {
  tabs: StripTab[];
  onSelect(id: string): void;
  onNewTab(): void;
  newTabButtonRef?: Ref<HTMLButtonElement>;
  label?: string;
  actions?: ReactNode;
}) {
  const strip = useId();
  const elementId = (index: number) => `${strip}-${index}`;
  const list = useRef<HTMLDivElement>(null);
  const activeIndex = tabs.findIndex(({ active }) => active);

  // biome-ignore lint/correctness/useExhaustiveDependencies: more tabs also move the active one
  useEffect(() => {
    const showActive = () => list.current?.querySelector('.tab:has([aria-selected="true"])')?.scrollIntoView(NEAREST);
    const resizes = new ResizeObserver(showActive); // calls at once, and when a hidden pane is shown again
    resizes.observe(list.current!);
    return () => resizes.disconnect();
  }, [activeIndex, tabs.length]);

  return (
    <div className="tabs">
      <div ref={list} className="tab-list" onWheel={({ deltaY }) => list.current!.scrollBy({ left: deltaY })}>
        {/* A tab list may hold nothing but tabs, so it owns them from outside: their close buttons stand beside them. */}
        <div role="tablist" aria-label={label} aria-owns={tabs.map((_, index) => elementId(index)).join(' ')} />
        {tabs.map(
          ({ id, title, kind = '', active = false, loading = false, closeLabel = 'Close tab', ...tab }, index) => {
            const Icon = ICONS[kind] ?? Globe;
            return (
              <div className="tab" key={id}>
                {active && <SelectionIndicator id={strip} />}
                <button
                  type="button"
                  {...tab.attrs}
                  role="tab"
                  id={elementId(index)}
                  aria-selected={active}
                  aria-busy={loading}
                  title={title}
                  onClick={() => onSelect(id)}
                >
                  {loading ? <Spinner /> : <Icon />}
                  <span className="ellipsis">{title}</span>
                </button>
                {tab.onClose && (
                  <button
                    type="button"
                    className="tab-close"
                    aria-label={closeLabel}
                    title={closeLabel}
                    disabled={tab.closeDisabled}
                    onClick={({ currentTarget }) => closeTab(tab, tabBefore(currentTarget))}
                  >
                    <X />
                  </button>
                )}
              </div>
            );
          },
        )}
      </div>
      <IconButton ref={newTabButtonRef} label="New tab" icon={<Plus />} onClick={onNewTab} />
      <span className="space" />
      {actions}
    </div>
  );
}

/** A focus that would go with the tab comes to `next`, unless the user has it elsewhere by then. */
export async function closeTab(tab: Pick<StripTab, 'onClose'>, next: HTMLElement | null | undefined): Promise<void> {
  const focused = document.activeElement;
  await tab.onClose?.();
  if (!focused?.isConnected && document.activeElement === document.body) next?.focus();
}

function tabBefore(closeButton: HTMLElement): HTMLElement | null | undefined {
  return closeButton.parentElement!.previousElementSibling?.querySelector<HTMLElement>('[role="tab"]');
}
