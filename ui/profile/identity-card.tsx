/*
 * Sums up the profile in a card: initials, contact line and the share of personal fields that are
 * filled. The texts and counts are derived from the fields on each render, so nothing here can go
 * stale. The share is turned into a whole percentage and passed to the ring, which picks its
 * colour and arc from that number alone.
 */
import { UserRound } from 'lucide-react';
import type { CSSProperties } from 'react';
import type { ProfileField } from '../../src/shared/sdk/index.ts';
import { sectionCompleteness } from './profile-sections.ts';
import { profileInitials, profileSummary } from './profile-texts.ts';

/** Whom the profile describes, and how complete it is. */
export function IdentityCard({ fields }: { fields: ProfileField[] }) {
  const { name, email, place, phone } = profileSummary(fields);
  // The card relies on the 'personal' section being in the map; without it this line would throw.
  const { filled, total } = sectionCompleteness(fields).get('personal')!;
  return (
    <section className="card identity">
      <span className="avatar" aria-hidden>
        {profileInitials(fields) ?? <UserRound />}
      </span>
      <div className="row-text">
        <p className="eyebrow">Profile</p>
        <h2 className="ellipsis" title={name}>
          {name}
        </h2>
        <p className="small muted">{[email, place, phone].filter(Boolean).join(' • ')}</p>
        <p className="small muted">Stored locally on this machine • 0 bytes sent to cloud</p>
      </div>
      <CompletionRing percent={total === 0 ? 0 : Math.round((filled / total) * 100)} />
      <p className="small">
        <b>
          {filled} of {total} personal fields
        </b>
        <span>application-ready</span>
      </p>
    </section>
  );
}

export function CompletionRing({
  percent,
  size = 56,
  stroke = 6,
}: {
  percent: number;
  size?: number;
  stroke?: number;
}) {
  // The order matters: 100 and above is green, 70 up to 100 is accent, and the rest is amber.
  const tone = percent >= 100 ? 'green' : percent >= 70 ? 'accent' : 'amber';
  // Clamped so that the dash length stays within the path length of 100, where one unit is one
  // percent.
  const arc = Math.min(100, Math.max(0, percent));
  // Half the stroke lies outside the radius: with 56 and 6 the radius is 25, and 25 + 3 reaches
  // the edge at 28 without being cut off.
  const circle = { cx: size / 2, cy: size / 2, r: (size - stroke) / 2, strokeWidth: stroke };
  return (
    <span className={`ring tone-${tone}`} style={{ width: size, height: size }}>
      <svg viewBox={`0 0 ${size} ${size}`} aria-hidden>
        <circle {...circle} />
        {arc > 0 && <circle {...circle} pathLength={100} style={{ strokeDasharray: `${arc} 100` } as CSSProperties} />}
      </svg>
      <b>
        {Math.round(percent)}
        <small>%</small>
      </b>
    </span>
  );
}
