import sharp from 'sharp';
import { doJobs } from '../../../platform/thread/index.ts';

const MAX_SIDE = 1280;
const MAX_BYTES = 262_144;
const QUALITIES = [70, 50];

// No image comes twice, and each thread that the library starts keeps memory for good.
sharp.cache(false);
sharp.concurrency(1);

/** A JPEG with its size. */
export interface EncodedImage {
  width: number;
  height: number;
  jpeg: Uint8Array;
}

/** Makes captures small enough for a phone. Loading the image library alone takes long. */
export const imageJobs = {
  /** Null for what is no image, or stays too large. */
  encode: (pngBase64: string) => encode(Buffer.from(pngBase64, 'base64')).catch(() => null),
};
doJobs(imageJobs);

async function encode(png: Buffer): Promise<EncodedImage | null> {
  const image = sharp(png).resize(MAX_SIDE, MAX_SIDE, { fit: 'inside', withoutEnlargement: true });
  for (const quality of QUALITIES) {
    const { data, info } = await image.clone().jpeg({ quality }).toBuffer({ resolveWithObject: true });
    if (data.length <= MAX_BYTES) return { width: info.width, height: info.height, jpeg: data };
  }
  return null;
}
