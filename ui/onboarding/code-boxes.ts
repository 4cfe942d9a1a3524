/** The sign-in code as it stands in its boxes: each is empty or has one digit. */
export type CodeBoxes = readonly string[];

export interface CodeEdit {
  boxes: CodeBoxes;
  /** The box that gets the focus. */
  focus: number;
}

export const EMPTY_CODE: CodeBoxes = ['', '', '', '', '', ''];

const LAST = EMPTY_CODE.length - 1;

/** Keyboards for Arabic, Persian, Japanese and Chinese type digits of their own. */
const withPlainDigits = (text: string) => text.replace(/[٠-٩۰-۹０-９]/g, (it) => String(it.charCodeAt(0) & 15));
const digitsOnly = (text: string) => withPlainDigits(text).replace(/\D/g, '');

/** The code, once it is complete. */
export function joinCode(boxes: CodeBoxes): string | null {
  return boxes.every(Boolean) ? boxes.join('') : null;
}

/** What a box's new text does: its digits go into it and the boxes behind it. */
export function typeCodeDigits(boxes: CodeBoxes, index: number, text: string): CodeEdit {
  if (text === '') return { boxes: boxes.with(index, ''), focus: index };
  const digits = replaceOld(digitsOnly(text), boxes[index]!);
  if (digits === '') return { boxes, focus: index };
  const written = [...digits].slice(0, boxes.length - index);
  return {
    boxes: boxes.toSpliced(index, written.length, ...written),
    focus: Math.min(index + written.length, LAST),
  };
}

/** A digit typed into a full box stands before or behind the old one, wherever the caret was. */
function replaceOld(digits: string, old: string): string {
  if (!old || digits.length !== 2 || !digits.includes(old)) return digits;
  return digits[1] === old ? digits[0]! : digits[1]!;
}

export function eraseCodeDigit(boxes: CodeBoxes, index: number): CodeEdit {
  const erased = boxes[index] ? index : Math.max(index - 1, 0);
  return { boxes: boxes.with(erased, ''), focus: erased };
}

/** The whole code, perhaps with blanks or dashes within; null for any other text. */
export function parsePastedCode(text: string): CodeEdit | null {
  const code = withPlainDigits(text).replace(/[\s-]/g, '');
  return /^\d{6}$/.test(code) ? { boxes: [...code], focus: LAST } : null;
}
