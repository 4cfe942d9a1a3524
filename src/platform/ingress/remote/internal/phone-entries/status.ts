/*
 * Describes the program's state in a single snapshot, which a phone can read once or watch. Both
 * entries take no arguments and share the schema, and both are there from minor 0.
 */
import Type from 'typebox';
import { read, subscribe } from '../../../../../shared/sdk/contract.ts';
import { closed, integer } from '../../../../../shared/sdk/schemas.ts';
import { AppVersion, Timestamp } from '../protocol/fields.ts';
import { Empty } from './fields.ts';
import { since } from './phone-entry.ts';

const StatusSnapshotSchema = closed({
  appVersion: AppVersion,
  protocol: closed({ major: integer(1), minor: integer(0) }),
  remoteReady: Type.Boolean(),
  journalReady: Type.Boolean(),
  runningConversations: integer(0, 10_000),
  desktopTime: Timestamp,
});

export const C1_SCHEMAS = since(0, {
  'status.read': read(Empty, StatusSnapshotSchema),
  'status.watch': subscribe(Empty, StatusSnapshotSchema),
});
