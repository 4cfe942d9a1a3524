/*
 * Ties the entries for the rail label, fullscreen, shortcuts, external links and diagnostics to
 * their schemas. Showing the label takes its whole description, hiding it takes its id and a delay
 * flag, and a stream reports actions by id.
 */
import Type from 'typebox';
import { RailOverlayLabel } from '../interface/rail-overlay.ts';
import { mutate, subscribe } from '../sdk/contract.ts';
import { closed, oneOf, text } from '../sdk/schemas.ts';
import { describedObject } from './schemas.ts';

/** An accelerator of the menu, `none` at first. */
export interface ShortcutEvent {
  name: string;
  index?: number;
}

/**
 * Fullscreen and shortcut events pass as any JSON object, so a renamed field there is caught by
 * the types alone.
 */
export const windowContracts = {
  'window.railOverlay.show': mutate(RailOverlayLabel, closed({})),
  'window.railOverlay.hide': mutate(closed({ id: RailOverlayLabel.properties.id, delay: Type.Boolean() }), closed({})),
  'window.railOverlay.events': subscribe(
    closed({}),
    closed({ id: Type.String(), action: oneOf('none', 'closed', 'activate') }),
  ),
  'window.fullscreen': subscribe(closed({}), describedObject<{ fullscreen: boolean }>()),
  'window.shortcuts': subscribe(closed({}), describedObject<ShortcutEvent>()),
  'window.openExternal': mutate(closed({ url: text(0, 2_048) }), closed({})),
  'diagnostics.revealLogs': mutate(closed({}), closed({})),
  'diagnostics.export': mutate(closed({}), closed({ text: Type.String() })),
};
