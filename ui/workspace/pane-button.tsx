import type { ComponentProps, ReactNode } from 'react';

/** A row of a list in the pane that is one button. */
export function PaneButton({
  icon,
  title,
  line,
  more,
  ...attributes
}: Omit<ComponentProps<'button'>, 'title'> & {
  icon?: ReactNode;
  title: string;
  line?: ReactNode;
  /** At the end of the row. */
  more?: ReactNode;
}) {
  return (
    <button {...attributes} type="button" className="row pane-button">
      {icon && <span className="tile">{icon}</span>}
      <span className="row-text">
        <b className="row-title ellipsis" title={title}>
          {title}
        </b>
        {line && (
          <span className="row-line ellipsis" title={typeof line === 'string' ? line : undefined}>
            {line}
          </span>
        )}
      </span>
      {more}
    </button>
  );
}
