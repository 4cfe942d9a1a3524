/*
 * Declares the entries that watch and change what apps may do through their connections. The
 * changes name the policy version that the caller expects, and they answer with a policy version.
 */
import Type from 'typebox';
import { ACCESS_LEVELS, type AccessState } from '../access-state.ts';
import { mutate, subscribe } from '../sdk/contract.ts';
import { closed, IdText, integer, oneOf, RequestKey } from '../sdk/schemas.ts';
import { describedObject } from './schemas.ts';

const Changed = closed({ policyVersion: integer(0) });

/**
 * A level may be set without an actionId. The change of the default carries no request key, unlike
 * the other two.
 */
export const accessContracts = {
  'access.state': subscribe(closed({}), describedObject<AccessState>()),
  'access.setLevel': mutate(
    closed({
      appId: IdText,
      connectionId: IdText,
      actionId: Type.Optional(IdText),
      level: oneOf(...ACCESS_LEVELS),
      expectedVersion: integer(0),
      requestKey: RequestKey,
    }),
    Changed,
  ),
  'access.turnOff': mutate(
    closed({ appId: IdText, connectorId: IdText, expectedVersion: integer(0), requestKey: RequestKey }),
    Changed,
  ),
  'access.setDefault': mutate(closed({ connectionId: IdText, expectedVersion: integer(0) }), Changed),
};
