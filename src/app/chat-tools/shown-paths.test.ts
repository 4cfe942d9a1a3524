import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testRedactor } from '../../capabilities/profile/testing.ts';
import { redactJsonText } from '../../platform/tool-base/index.ts';
import { createTestDisk } from '../../platform/vfs/testing.ts';
import { pathOnDisk } from './shown-paths.ts';

const pii = testRedactor();
const { disk } = createTestDisk();
const mkdir = (path: string) => disk.mkdir('app:a', { path, requestKey: path });
mkdir('/apps/avery');
for (let index = 0; index < 120; index++) mkdir(`/apps/avery/${index}`); // more than a page of the list
for (const name of ['my AVERY.txt', 'avery+lindgrove.txt', 'Sacramento', 'sacramento']) mkdir(`/apps/avery/${name}`);

const paths = {
  'in another case': '/apps/avery/my AVERY.txt',
  'like a part of an address': '/apps/avery/avery+lindgrove.txt',
  'as in the profile': '/apps/avery/Sacramento',
  'that is not there yet': '/apps/avery/Avery/x',
  'that cannot be there': '/apps/Avery 100%',
};
for (const [name, path] of Object.entries(paths)) {
  test(`a model reaches a file with a private value ${name}`, () => {
    const redact = (text: string) => pii.redact(text);
    const restored = pii.restore(redactJsonText(path, redact));
    assert.equal(pathOnDisk(restored, disk, redact), path);
  });
}
