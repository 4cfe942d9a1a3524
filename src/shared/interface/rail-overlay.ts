import Type, { type Static } from 'typebox';
import { closed, oneOf, text } from '../sdk/schemas.ts';

/** The icons of the label beside the sidebar. */
export const RAIL_OVERLAY_ICONS = ['chat', 'apps', 'user', 'clock', 'box', 'access', 'phone', 'settings'] as const;
export type RailOverlayIcon = (typeof RAIL_OVERLAY_ICONS)[number];

/** The label beside an icon of the sidebar. */
export const RailOverlayLabel = closed({
  id: text(1, 128),
  label: text(1, 256),
  icon: oneOf(...RAIL_OVERLAY_ICONS),
  /** Where the icon lies inside the label, so that it covers the one in the sidebar. */
  iconInset: Type.Number({ minimum: 1, maximum: 100 }),
  /** In pixels of the user interface's page. */
  bounds: closed({
    x: Type.Number({ minimum: 0, maximum: 100_000 }),
    y: Type.Number({ minimum: 0, maximum: 100_000 }),
    width: Type.Number({ minimum: 1, maximum: 2_000 }),
    height: Type.Number({ minimum: 1, maximum: 200 }),
  }),
  dark: Type.Boolean(),
  /** The icon belongs to the screen that is shown. */
  active: Type.Boolean(),
});
export type RailOverlayLabel = Static<typeof RailOverlayLabel>;

export interface RailOverlayEvent {
  id: string;
  action: 'closed' | 'activate';
}
