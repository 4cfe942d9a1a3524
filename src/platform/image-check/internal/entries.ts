import type { PlatformEntries } from '../../../shared/bridge/platform-entries.ts';
import { imageCheckContracts } from '../../../shared/platform-contracts/image-check.ts';
import { type Entry, EntryError, entryFactory } from '../../registry/index.ts';
import type { ImageCheckService } from './image-check-service.ts';

const entry = entryFactory<PlatformEntries>();

export function imageCheckEntries(service: ImageCheckService): Entry[] {
  return [
    entry('imageCheck.check', {
      ...imageCheckContracts['imageCheck.check'],
      kind: 'mutate',
      owner: 'image-check',
      run: ({ path }) => service.check(path),
    }),
    entry('imageCheck.preview', {
      ...imageCheckContracts['imageCheck.preview'],
      kind: 'read',
      owner: 'image-check',
      read({ path }) {
        const masked = service.masked(path);
        if (!masked) throw new EntryError('not_found');
        return masked;
      },
    }),
  ];
}
