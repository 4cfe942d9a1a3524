/** Changes the disk in the file that it is given until it is killed. It tells of each change when that is done. */
import { createTestDisk } from '../testing.ts';

const { disk } = createTestDisk(process.argv[2]);
const path = '/apps/a/file';
disk.mkdir('app:a', { path: '/apps/a', requestKey: 'mkdir' });
let expectedRevision: string | null = null;
for (let change = 0; ; change++) {
  const content = String(change % 10).repeat(60_000);
  const { entry } = disk.write('app:a', { path, content, expectedRevision, requestKey: String(change) });
  expectedRevision = entry?.revision ?? null;
  process.stdout.write(`${change}\n`);
}
