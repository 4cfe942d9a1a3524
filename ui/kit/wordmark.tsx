/*
 * Draws the name as an SVG, text followed by a block, scaled to the height asked for.
 */
import { classNames } from './classes.ts';

/**
 * Units of the drawing, not pixels. Their ratio sets the width: a height of 20 gives 20 * 190 / 50
 * = 76.
 */
const WIDTH = 190;
const HEIGHT = 50;

export function Wordmark({ height = 20, className }: { height?: number; className?: string }) {
  return (
    <svg
      role="img"
      aria-label="ZIVRA▮"
      viewBox={`0 0 ${WIDTH} ${HEIGHT}`}
      width={(height * WIDTH) / HEIGHT}
      height={height}
      className={classNames('wordmark', className)}
    >
      <text x="6" y="40" fontSize="38" fontWeight="900" textLength="135" lengthAdjust="spacingAndGlyphs">
        ZIVRA
      </text>
      <rect x="148" y="13" width="27" height="27" />
    </svg>
  );
}
