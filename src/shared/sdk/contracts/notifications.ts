/*
 * Sets the shape of showing a notification: a title of one line, and a body that may be empty or
 * have several.
 */
import Type from 'typebox';
import { mutate } from '../contract.ts';
import { closed, text } from '../schemas.ts';

export const notificationsContracts = {
  'notifications.show': mutate(
    closed({
      title: text(1, 160, '^[^\\r\\n\\0]+$'),
      body: text(0, 2_000, '^[^\\0]*$'),
      silent: Type.Optional(Type.Boolean()),
    }),
    closed({ submitted: Type.Literal(true) }),
  ),
};
