/*
 * Shows a toned message; red and amber are announced as alerts, green stays a plain paragraph.
 */
import type { ReactNode } from 'react';

export function OnboardingNotice({
  tone,
  icon,
  children,
}: {
  tone: 'green' | 'red' | 'amber';
  icon?: ReactNode;
  children: ReactNode;
}) {
  return (
    <p className={`notice tone-${tone}`} role={tone === 'green' ? undefined : 'alert'}>
      {icon}
      {children}
    </p>
  );
}
