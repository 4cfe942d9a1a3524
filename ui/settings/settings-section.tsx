import type { ReactNode } from 'react';
import { SectionCard } from '../kit/index.ts';

/** One card of the settings page: a whole row of it, or half of one where the window is wide. */
export function SettingsSection({
  id,
  title,
  description,
  icon,
  accent,
  wide = false,
  children,
}: {
  id: string;
  title: string;
  description: string;
  icon: ReactNode;
  accent?: boolean;
  wide?: boolean;
  children: ReactNode;
}) {
  return (
    <SectionCard
      id={id}
      aria-label={title}
      className={wide ? undefined : 'half'}
      title={title}
      description={description}
      icon={icon}
      accent={accent}
    >
      {children}
    </SectionCard>
  );
}
