/*
 * Ties the entries for version and updates to their schemas. Checking, installing and the stream
 * share one status type, so a page can treat all three answers alike.
 */
import type { UpdateStatus } from '../interface/update-status.ts';
import { mutate, read, subscribe } from '../sdk/contract.ts';
import { closed } from '../sdk/schemas.ts';
import { describedObject } from './schemas.ts';

const Status = describedObject<UpdateStatus>();

export const updatesContracts = {
  'updates.version': read(closed({}), describedObject<{ version: string; isPackaged: boolean }>()),
  'updates.check': mutate(closed({}), Status),
  'updates.install': mutate(closed({}), Status),
  'updates.status': subscribe(closed({}), Status),
};
