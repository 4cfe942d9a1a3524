/*
 * Sets the shapes of reading and writing clipboard text; both answers carry a byte count, which
 * can differ from the number of characters.
 */
import Type from 'typebox';
import { mutate, read } from '../contract.ts';
import { closed, integer, text } from '../schemas.ts';

const ClipboardText = text(0, 65_536);
const ClipboardBytes = integer(0, 65_536);

export const clipboardContracts = {
  'clipboard.readText': read(closed({}), closed({ text: ClipboardText, bytes: ClipboardBytes })),
  'clipboard.writeText': mutate(
    closed({ text: ClipboardText }),
    closed({ written: Type.Literal(true), bytes: ClipboardBytes }),
  ),
};
