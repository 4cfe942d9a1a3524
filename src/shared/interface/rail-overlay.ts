/** The icons of the label beside the sidebar. */
export const RAIL_OVERLAY_ICONS = ['chat', 'apps', 'user', 'clock', 'box', 'access', 'phone', 'settings'] as const;
export type RailOverlayIcon = (typeof RAIL_OVERLAY_ICONS)[number];

/** The label beside an icon of the sidebar. */
export interface RailOverlayLabel {
  id: string;
  label: string;
  icon: RailOverlayIcon;
  /** Where the icon lies inside the label, so that it covers the one in the sidebar. */
  iconInset: number;
  /** In pixels of the user interface's page. */
  bounds: { x: number; y: number; width: number; height: number };
  dark: boolean;
  /** The icon belongs to the screen that is shown. */
  active: boolean;
}

export interface RailOverlayEvent {
  id: string;
  action: 'closed' | 'activate';
}
