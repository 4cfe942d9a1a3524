import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { crc32, createDeflate } from 'node:zlib';
import type { Box } from './image-engine.ts';

const BAR_MARGIN = 2; // letters reach a little beyond the box that is found for them
const OPAQUE_BLACK = Buffer.from([0, 0, 0, 255]);
const PNG_SIGNATURE = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1');
const BAND_ROWS = 64;
const RGBA_8_BIT = [8, 6, 0, 0, 0]; // bit depth, colour type, compression, filter, interlace

/** Covers each box, in place. */
export function drawBars(rgba: Buffer, width: number, height: number, boxes: Iterable<Box>): void {
  for (const box of boxes) {
    const left = Math.max(0, box.x - BAR_MARGIN);
    const right = Math.min(width, box.x + box.width + BAR_MARGIN);
    const bottom = Math.min(height, box.y + box.height + BAR_MARGIN);
    if (left >= right) continue;
    for (let y = Math.max(0, box.y - BAR_MARGIN); y < bottom; y++) {
      rgba.fill(OPAQUE_BLACK, (y * width + left) * 4, (y * width + right) * 4);
    }
  }
}

/** With half the width and height. */
export function halved(rgba: Uint8Array, width: number, height: number): Buffer {
  const [columns, rows] = [width >> 1, height >> 1];
  const half = Buffer.alloc(columns * rows * 4);
  let to = 0;
  for (let row = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++) {
      const from = (2 * row * width + 2 * column) * 4;
      const below = from + width * 4;
      for (let i = 0; i < 4; i++) {
        half[to++] = (rgba[from + i]! + rgba[from + 4 + i]! + rgba[below + i]! + rgba[below + 4 + i]!) >> 2;
      }
    }
  }
  return half;
}

export async function encodePng(rgba: Uint8Array, width: number, height: number): Promise<Buffer> {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header.set(RGBA_8_BIT, 8);

  const pixels = await buffer(Readable.from(filteredRows(rgba, width, height)).pipe(createDeflate()));
  return Buffer.concat([PNG_SIGNATURE, chunk('IHDR', header), chunk('IDAT', pixels), chunk('IEND', Buffer.alloc(0))]);
}

/** In bands, since one copy of a large bitmap would hold up everything else. */
function* filteredRows(rgba: Uint8Array, width: number, height: number): Generator<Buffer> {
  const rowBytes = width * 4;
  for (let top = 0; top < height; top += BAND_ROWS) {
    const rows = Math.min(BAND_ROWS, height - top);
    const band = Buffer.alloc((rowBytes + 1) * rows); // each row begins with a zero: no filter
    for (let y = 0; y < rows; y++) {
      const start = (top + y) * rowBytes;
      band.set(rgba.subarray(start, start + rowBytes), y * (rowBytes + 1) + 1);
    }
    yield band;
  }
}

function chunk(type: string, data: Buffer): Buffer {
  const chunk = Buffer.alloc(data.length + 12);
  chunk.writeUInt32BE(data.length, 0);
  chunk.write(type, 4, 'latin1');
  chunk.set(data, 8);
  chunk.writeUInt32BE(crc32(chunk.subarray(4, -4)), data.length + 8);
  return chunk;
}
