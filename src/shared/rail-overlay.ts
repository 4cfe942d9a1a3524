/** The icons of the label beside the sidebar. */
export const RAIL_OVERLAY_ICONS = ['chat', 'apps', 'user', 'clock', 'box', 'access', 'phone', 'settings'] as const;
export type RailOverlayIcon = (typeof RAIL_OVERLAY_ICONS)[number];
