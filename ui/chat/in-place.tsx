import { Fragment, type ReactNode } from 'react';

/** Draws the parts of a text. They have no identity but their place, and a growing text only adds to them. */
export function inPlace<Part>(parts: Part[], draw: (part: Part, index: number) => ReactNode): ReactNode {
  // biome-ignore lint/suspicious/noArrayIndexKey: see above
  return parts.map((part, index) => <Fragment key={index}>{draw(part, index)}</Fragment>);
}
