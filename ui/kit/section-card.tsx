/*
 * Draws a card around its children in one of two shapes, and the title decides which. With a title
 * it gets a header that can hold an icon, a description and an aside; without one it is a bare
 * box. Attributes that are not named here go to the outer element in both.
 */
import type { ComponentProps, ElementType, ReactNode } from 'react';
import { classNames } from './classes.ts';

export function SectionCard({
  as: Element = 'section',
  icon,
  title,
  description,
  aside,
  headingLevel = 2,
  accent = false,
  className,
  children,
  ...attributes
}: Omit<ComponentProps<'section'>, 'title'> & {
  as?: ElementType;
  icon?: ReactNode;
  title?: ReactNode;
  description?: ReactNode;
  aside?: ReactNode;
  headingLevel?: number;
  accent?: boolean;
}) {
  // An empty string counts as no title too; icon, description and aside are then not drawn.
  if (!title) {
    return (
      <Element {...attributes} className={classNames('card', className)}>
        {children}
      </Element>
    );
  }
  // Any level other than 2 gives an h3, so 4 does as well.
  const Heading = headingLevel === 2 ? 'h2' : 'h3';
  return (
    <Element {...attributes} className={classNames('card', 'card-section', className)}>
      {icon && <span className={classNames('tile', accent && 'tone-accent')}>{icon}</span>}
      <header>
        <div className="row-text">
          <Heading className="ellipsis" title={typeof title === 'string' ? title : undefined}>
            {title}
          </Heading>
          {description && <p>{description}</p>}
        </div>
        {aside}
      </header>
      {children && <div className="card-body">{children}</div>}
    </Element>
  );
}
