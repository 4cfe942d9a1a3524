/*
 * Builds the image check service from plain functions over the virtual disk and the redactor, so
 * the service itself knows neither. Its entries go into the registry, and the caller gets the
 * service back with the lookup that finds the images for a message.
 */
import {
  appleImageEngine,
  attachedImages,
  ImageCheckService,
  imageCheckEntries,
} from '../../platform/image-check/index.ts';
import type { EntryRegistry } from '../../platform/registry/index.ts';
import type { VirtualFileSystem } from '../../platform/vfs/index.ts';
import type { ImageLookup } from './chat-runs.ts';

/** Checks images on the virtual disk, for the user and for the messages that name them. */
export function installImageCheck(
  files: Pick<VirtualFileSystem, 'stat' | 'pieces'>,
  redactor: { redact(text: string): string },
  platform: EntryRegistry,
): { service: ImageCheckService; forMessage: ImageLookup } {
  const service = new ImageCheckService({
    engine: appleImageEngine(),
    stat(path) {
      const entry = files.stat(path);
      // Anything but a file, a missing path included, counts as null; the revision goes out so
      // that read can ask for that very one.
      return entry?.kind === 'file' ? { revision: entry.revision, size: entry.size } : null;
    },
    async read(path, revision) {
      const pieces: Buffer[] = [];
      for await (const piece of files.pieces(path, revision)) pieces.push(piece);
      return Buffer.concat(pieces);
    },
    detect: (text) => redactor.redact(text),
  });
  platform.register(imageCheckEntries(service));
  return { service, forMessage: attachedImages(service).forMessage };
}
