/*
 * Shows recorded text in a preformatted block that takes keyboard focus, so it can be scrolled
 * without a mouse.
 */
import type { ReactNode } from 'react';
import { PrivateText } from '../private-text.tsx';

export function RecordedText({ text }: { text: string }) {
  return (
    <ScrollingText className="recorded-text">
      <PrivateText text={text} />
    </ScrollingText>
  );
}

export function ScrollingText(props: { className: string; 'aria-label'?: string; children: ReactNode }) {
  // The group role is set only with a label.
  return <pre role={props['aria-label'] && 'group'} tabIndex={0} {...props} />;
}
