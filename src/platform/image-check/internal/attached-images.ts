import { splitAttachments } from '../../../shared/chat/attachments.ts';
import type { ImagePart } from '../../tool-base/index.ts';
import type { ImageCheckService } from './image-check-service.ts';

const IMAGE_NAME = /\.(png|jpe?g|webp|gif)$/i;

/** Finds what a model may see of the images that a message carries. An image that cannot be checked is left out. */
export function attachedImages(service: Pick<ImageCheckService, 'check' | 'image'>) {
  return {
    async forMessage(message: string): Promise<ImagePart[]> {
      const images: ImagePart[] = [];
      // One after the other: the service keeps only a few copies, and each is taken as soon as it is there.
      for (const { name, path } of splitAttachments(message).files) {
        if (!IMAGE_NAME.test(name)) continue;
        const image = await service
          .check(path)
          .then(({ state }) => (state === 'ready' ? service.image(path) : null))
          .catch(() => null);
        if (image) images.push(image);
      }
      return images;
    },
  };
}
