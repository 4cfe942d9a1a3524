import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import type { ImagePart } from './model-tool.ts';

export interface MaskedImage extends ImagePart {
  /** The receipt, which outlives this process and the storage of the session. */
  zivraMask: string;
}

const KEY_BYTES = 32;
/** Receipts are stored, so this can never change. */
const RECEIPT_KIND = 'zivra-masked-image-v1\0';
const RECEIPT = /^[0-9a-f]{64}$/;

/** Each image is known as the object it is, so nobody can pass off another one as masked. */
const marked = new WeakSet<object>();

export function markMasked({ data, mimeType }: ImagePart): ImagePart {
  const image = Object.freeze({ type: 'image', data, mimeType } as const);
  marked.add(image);
  return image;
}

/** Lets only images through that were masked in this process, or that carry a receipt for it. */
export class MaskedImagePolicy {
  readonly #key: Uint8Array;

  constructor(key: Uint8Array = randomBytes(KEY_BYTES)) {
    if (key.length !== KEY_BYTES) throw new Error('Invalid workload image signing key');
    this.#key = key;
  }

  verify(image: ImagePart & { zivraMask?: unknown }): MaskedImage {
    const { data, mimeType, zivraMask } = image;
    const receipt = this.#receipt(String(mimeType), data);
    const isMasked = marked.has(image) || (typeof zivraMask === 'string' && isSameReceipt(zivraMask, receipt));
    if (!isMasked) throw new Error('Image must come from a verified masked screenshot');
    return { type: 'image', data, mimeType, zivraMask: receipt };
  }

  #receipt(mimeType: string, data: string): string {
    return createHmac('sha256', this.#key).update(RECEIPT_KIND).update(`${mimeType}\0`).update(data).digest('hex');
  }
}

function isSameReceipt(given: string, computed: string): boolean {
  return RECEIPT.test(given) && timingSafeEqual(Buffer.from(given), Buffer.from(computed));
}
