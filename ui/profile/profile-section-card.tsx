/*
 * Frames the fields of one section with an icon, a title and a count of what is filled. It holds
 * no state; the counts come from the caller, and with a total of 0 neither badge nor count is
 * drawn.
 */
import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { Badge } from '../kit/index.ts';

export function ProfileSectionCard({
  anchorId,
  icon: Icon,
  title,
  subtitle,
  filled,
  total,
  children,
}: {
  anchorId: string;
  icon: LucideIcon | undefined;
  title: string;
  subtitle: string | undefined;
  /**
   * Expected to be at most `total`: 2 of 5 gives "3 missing" and 2/5, and 5 of 5 gives "Complete".
   */
  filled: number;
  total: number;
  children: ReactNode;
}) {
  // Derived from the anchor, so it is unique as long as the anchor is.
  const headingId = `${anchorId}-title`;
  // A deleted field gives the focus to the card that it was in.
  return (
    <section id={anchorId} className="card card-section" tabIndex={-1} aria-labelledby={headingId}>
      <span className="tile">{Icon && <Icon aria-hidden />}</span>
      <header>
        <div className="row-text">
          <h2 id={headingId}>{title}</h2>
          {subtitle && <p>{subtitle}</p>}
        </div>
        {total > 0 && (
          <>
            <Badge tone={filled === total ? 'green' : 'amber'}>
              {filled === total ? 'Complete' : `${total - filled} missing`}
            </Badge>
            <span className="small muted">
              {filled}/{total}
            </span>
          </>
        )}
      </header>
      <div className="card-body">{children}</div>
    </section>
  );
}
