import Type from 'typebox';
import { integer, JsonObject, text } from '../../../../../shared/sdk/schemas.ts';
import { UUID_PATTERN } from './bytes.ts';

// What the messages of the phone link are made of.

export const Uuid = Type.String({ pattern: UUID_PATTERN });
/** 32 bytes. */
export const Key32 = Type.String({ pattern: '^[A-Za-z0-9_-]{43}$' });
export const SessionId = Key32;
export const Timestamp = Type.String({ pattern: '^\\d{4}-\\d{2}-\\d{2}T\\d{2}:\\d{2}:\\d{2}\\.\\d{3}Z$' });
export const Count = integer(0);
export const OpenObject = JsonObject;
export const Major = integer(1, 1000);
export const Minor = integer(0, 1000);
/** The version of an app, as its maker writes it. */
export const AppVersion = text(1, 32, '^[!-~]*$');

export const ENTRY_NAME_PATTERN = '^[a-z][a-zA-Z0-9]*(\\.[a-z][a-zA-Z0-9]*)+$';
export const EntryName = text(0, 64, ENTRY_NAME_PATTERN);
