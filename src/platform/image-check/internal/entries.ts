import { imageCheckContracts } from '../../../shared/platform-contracts/image-check.ts';
import { type Entry, EntryError, entryFactory } from '../../registry/index.ts';
import type { ImageCheckService } from './image-check-service.ts';

const entry = entryFactory(imageCheckContracts, { owner: 'image-check' });

export function imageCheckEntries(service: ImageCheckService): Entry[] {
  return [
    entry('imageCheck.check', { run: ({ path }) => service.check(path) }),
    entry('imageCheck.preview', {
      read({ path }) {
        const masked = service.masked(path);
        if (!masked) throw new EntryError('not_found');
        return masked;
      },
    }),
  ];
}
