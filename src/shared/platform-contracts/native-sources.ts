/*
 * Declares the state of this computer's own data sources and the entries that connect and
 * disconnect them. Both changes answer with an empty object, so what became of them has to be read
 * from the watched state.
 */
import Type, { type Static } from 'typebox';
import { mutate, subscribe } from '../sdk/contract.ts';
import { closed, LowerUuid, oneOf, orNull, Slug, text } from '../sdk/schemas.ts';

/** A data source of this computer's operating system, such as its calendar. */
export const NativeSourceView = closed({
  id: Slug,
  name: text(1, 120),
  connectorId: Slug,
  permission: oneOf('not-requested', 'granted', 'denied', 'restricted', 'write-only', 'unavailable'),
  enabled: Type.Boolean(), // the user wants it
  connected: Type.Boolean(), // and the system allows it
  pending: Type.Boolean(),
  error: orNull(text(0, 160)),
});
export type NativeSourceView = Static<typeof NativeSourceView>;

/**
 * Holds the device once and at most 32 sources beside it.
 */
export const NativeSourcesState = closed({
  device: closed({ id: LowerUuid, name: text(0, 120), kind: Type.Literal('desktop') }),
  sources: Type.Array(NativeSourceView, { maxItems: 32 }),
});
export type NativeSourcesState = Static<typeof NativeSourcesState>;

/**
 * The id is a slug: "apple-calendar" and 64 letters pass, while "Apple", an empty id and 65
 * letters are refused.
 */
const SourceAddress = closed({ id: Slug });

export const nativeSourcesContracts = {
  'nativeSources.state': subscribe(closed({}), NativeSourcesState),
  'nativeSources.connect': mutate(SourceAddress, closed({})),
  'nativeSources.disconnect': mutate(SourceAddress, closed({})),
};
