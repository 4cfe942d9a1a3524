import type { ReactNode } from 'react';
import { Link } from 'react-router';

/** A card on the page of one app. */
export function Panel({
  title,
  link,
  children,
}: {
  title: ReactNode;
  /** At the end of the title. */
  link?: { label: string; path: string };
  children: ReactNode;
}) {
  return (
    <section className="card panel">
      <header>
        <h2>{title}</h2>
        {link && (
          <Link className="button-link small" to={link.path}>
            {link.label}
          </Link>
        )}
      </header>
      {children}
    </section>
  );
}
