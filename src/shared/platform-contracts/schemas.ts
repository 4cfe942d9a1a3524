import Type from 'typebox';
import { closed, JsonObject } from '../sdk/schemas.ts';

/** Lets any JSON object pass. Only the type tells what its maker puts in. */
export function describedObject<Value extends object>() {
  return Type.Unsafe<Value>(JsonObject);
}

/** A place in the window, in the page's own pixels. */
export const ViewBounds = closed({
  x: Type.Number(),
  y: Type.Number(),
  width: Type.Number({ minimum: 0 }),
  height: Type.Number({ minimum: 0 }),
});
