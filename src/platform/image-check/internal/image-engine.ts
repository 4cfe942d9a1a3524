import { createRequire } from 'node:module';
import { join } from 'node:path';

/** In whole pixels of the analysed bitmap, from its top left corner. */
export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface ImageWord {
  text: string;
  box: Box;
}

export interface ImageAnalysis {
  width: number;
  height: number;
  /** Four bytes a pixel, rows from the top. */
  rgba: Uint8Array;
  lines: { text: string; words: ImageWord[] }[];
  /** None when the engine cannot look for faces. */
  faces?: Box[];
}

export interface ImageEngine {
  /** Gives null when the bytes are no image that it can decode. */
  analyze(bytes: Uint8Array, maxSide: number): Promise<ImageAnalysis | null>;
}

/** The native addon. Nothing that it answers is relied on before it is checked. */
export interface NativeImageBridge {
  analyzeImage(bytes: Buffer, maxSide: number): unknown;
}

const ADDON = join(import.meta.dirname, '../../../../native/apple.node');
const MAX_BITMAP_SIDE = 4096;
const MAX_TEXT = 4096;

/** Only macOS has an engine, and only when the application came with its addon. */
export function appleImageEngine(): ImageEngine | null {
  if (process.platform !== 'darwin') return null;
  try {
    const addon: Partial<NativeImageBridge> | null = createRequire(import.meta.url)(ADDON);
    return typeof addon?.analyzeImage === 'function' ? nativeImageEngine(addon as NativeImageBridge) : null;
  } catch {
    return null; // missing, or built for another system
  }
}

export function nativeImageEngine(bridge: NativeImageBridge): ImageEngine {
  return {
    async analyze(bytes, maxSide) {
      const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
      const answer = fieldsOf(await bridge.analyzeImage(buffer, maxSide));
      if (answer.error === 'decode_failed') return null;
      if (answer.error) throw new Error('Image analysis is unavailable.');
      return checkedAnalysis(answer);
    },
  };
}

function checkedAnalysis({ width, height, rgba, json }: Fields): ImageAnalysis {
  if (!isWithin(width, MAX_BITMAP_SIDE) || !isWithin(height, MAX_BITMAP_SIDE)) throw invalid('an invalid size');
  if (!(rgba instanceof Uint8Array) || rgba.length !== width * height * 4) throw invalid('invalid pixels');
  const { lines, faces } = fieldsOf(typeof json === 'string' ? JSON.parse(json) : null);
  if (!Array.isArray(lines) || !Array.isArray(faces)) throw invalid('an invalid result');

  const checkedBox = (value: unknown): Box => {
    const box = fieldsOf(value);
    const fits =
      isWithin(box.x, width) &&
      isWithin(box.y, height) &&
      isWithin(box.width, width + 2) && // the engine rounds outwards on both sides
      isWithin(box.height, height + 2);
    if (!fits) throw invalid('an invalid size');
    return box as unknown as Box;
  };
  const checkedLine = (value: unknown) => {
    const { text, words } = fieldsOf(value);
    if (!Array.isArray(words)) throw invalid('invalid words');
    return {
      text: checkedText(text),
      words: words.map(fieldsOf).map((word) => ({ text: checkedText(word.text), box: checkedBox(word.box) })),
    };
  };
  return { width, height, rgba, lines: lines.map(checkedLine), faces: faces.map(checkedBox) };
}

function checkedText(value: unknown): string {
  if (typeof value !== 'string' || value.length > MAX_TEXT) throw invalid('invalid text');
  return value;
}

type Fields = Record<string, unknown>;

function fieldsOf(value: unknown): Fields {
  return typeof value === 'object' && value !== null ? (value as Fields) : {};
}

function isWithin(value: unknown, max: number): value is number {
  return Number.isInteger(value) && (value as number) >= 0 && (value as number) <= max;
}

function invalid(what: string): Error {
  return new Error(`Image analysis returned ${what}.`);
}
