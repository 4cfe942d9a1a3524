import Type, { type Static } from 'typebox';
import { mutate, read } from '../sdk/contract.ts';
import { closed, integer, oneOf, text } from '../sdk/schemas.ts';

/** What was found and covered in an attached image before a model may see it. */
export const ImageCheckResult = closed({
  state: oneOf('checking', 'ready', 'failed'),
  reason: Type.Optional(oneOf('too_large', 'unavailable', 'not_image', 'failed')), // only when it failed
  hiddenText: integer(0),
  hiddenFaces: integer(0),
  facesChecked: Type.Boolean(),
});
export type ImageCheckResult = Static<typeof ImageCheckResult>;

const ImageAddress = closed({ path: text(1, 1_024) });

export const imageCheckContracts = {
  'imageCheck.check': mutate(ImageAddress, ImageCheckResult),
  'imageCheck.preview': read(ImageAddress, closed({ data: Type.String(), mimeType: Type.Literal('image/png') })),
};
