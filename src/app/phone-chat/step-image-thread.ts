/*
 * Runs as a worker thread: each message brings a base64 PNG and a port, and one answer, a JPEG or
 * null, goes back over that port before it closes.
 */
import { type MessagePort, parentPort } from 'node:worker_threads';
import sharp from 'sharp';

const MAX_SIDE = 1280;
const MAX_BYTES = 262_144;
const QUALITIES = [70, 50];

/** A JPEG with its size. */
export interface EncodedImage {
  width: number;
  height: number;
  jpeg: Uint8Array;
}

parentPort?.on('message', async ({ png, port }: { png: string; port: MessagePort }) => {
  // A rejected encode becomes null, so the asker still gets an answer.
  port.postMessage(await encode(Buffer.from(png, 'base64')).catch(() => null));
  port.close();
});

async function encode(png: Buffer): Promise<EncodedImage | null> {
  const image = sharp(png).resize(MAX_SIDE, MAX_SIDE, { fit: 'inside', withoutEnlargement: true });
  for (const quality of QUALITIES) {
    const { data, info } = await image.clone().jpeg({ quality }).toBuffer({ resolveWithObject: true });
    if (data.length <= MAX_BYTES) return { width: info.width, height: info.height, jpeg: data };
  }
  return null;
}
