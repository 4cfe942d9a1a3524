import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { test } from 'node:test';
import { inflateSync } from 'node:zlib';
import { attachmentLine } from '../../../shared/chat/attachments.ts';
import { EntryError } from '../../registry/index.ts';
import { MaskedImagePolicy } from '../../tool-base/index.ts';
import { attachedImages } from './attached-images.ts';
import { type ImageCheckDeps, ImageCheckService } from './image-check-service.ts';
import type { ImageAnalysis } from './image-engine.ts';

const FOLDER = '/references/attachments';
const PHOTO = `${FOLDER}/photo.png`;
const WIDTH = 24;
const HEIGHT = 8;
const NOTHING_FOUND = { hiddenText: 0, hiddenFaces: 0, facesChecked: false };

test('covers a name, its initials elsewhere and a face, and nothing else', async () => {
  const { service } = setUp({
    analysis: {
      lines: [
        line(['Mara', 0, 0, 3], ['Tollin', 5, 0, 2], ['called', 12, 0, 6]),
        line(['MT', 0, 7, 1], ['MTB', 8, 7, 3]),
      ],
      faces: [{ x: 22, y: 6, width: 4, height: 3 }],
    },
  });
  assert.deepEqual(await service.check(PHOTO), { state: 'ready', hiddenText: 2, hiddenFaces: 1, facesChecked: true });
  assert.deepEqual(drawing(service.masked(PHOTO)!.data), [
    '#########...............',
    '#########...............',
    '#########...............',
    '........................',
    '....................####',
    '###.................####',
    '###.................####',
    '###.................####',
  ]);
});

test('an image without findings stays as it is, and says whether faces were looked for', async () => {
  for (const faces of [[], undefined]) {
    const { service } = setUp({ analysis: { faces } });
    const result = await service.check(PHOTO);
    assert.deepEqual(result, { ...NOTHING_FOUND, state: 'ready', facesChecked: faces !== undefined });
    assert.deepEqual(drawing(service.masked(PHOTO)!.data), Array(HEIGHT).fill('.'.repeat(WIDTH)));
  }
});

test('a photo is halved to a size that every provider takes, with its bars in place', async () => {
  const side = 1_200;
  const faces = [{ x: 0, y: 0, width: 198, height: side }];
  const { service } = setUp({ analysis: { width: side, height: side, rgba: randomBytes(side * side * 4), faces } });
  await service.check(PHOTO);
  assert.deepEqual(drawing(service.masked(PHOTO)!.data), Array(600).fill('#'.repeat(100) + '?'.repeat(500)));
});

const fail = () => {
  throw new Error('broken');
};
const failures: { reason: string; name: string; deps: Partial<ImageCheckDeps> }[] = [
  {
    reason: 'too_large',
    name: 'a file of 5 MiB, unread',
    deps: { stat: () => ({ revision: '1', size: 5 * 1024 * 1024 }), read: fail },
  },
  { reason: 'unavailable', name: 'a computer without an engine', deps: { engine: null } },
  { reason: 'not_image', name: 'bytes that are no image', deps: { engine: { analyze: async () => null } } },
  { reason: 'failed', name: 'a broken engine', deps: { engine: { analyze: fail } } },
  { reason: 'failed', name: 'a file that cannot be read', deps: { read: fail } },
  { reason: 'failed', name: 'a broken detection', deps: { detect: fail } },
];
for (const { reason, name, deps } of failures) {
  test(`${name} ends as ${reason}, without a copy`, async () => {
    const { service } = setUp({ analysis: { lines: [line(['Hi', 0, 0, 1])] }, deps });
    assert.deepEqual(await service.check(PHOTO), { ...NOTHING_FOUND, state: 'failed', reason });
    assert.equal(service.masked(PHOTO), null);
    assert.equal(service.image(PHOTO), null);
  });
}

test('checks attached files only', async () => {
  const { service, files } = setUp();
  const onlyAttached = { code: 'invalid_args', userMessage: 'Only attached files are checked.' };
  files.set('/notes/photo.png', '1').set(`${FOLDER}/../photo.png`, '1');
  await assert.rejects(service.check('/notes/photo.png'), onlyAttached);
  await assert.rejects(service.check(`${FOLDER}/../photo.png`), onlyAttached);
  await assert.rejects(service.check(`${FOLDER}/gone.png`), { code: 'not_found' });
});

test('checks each revision once, and forgets the copy of an older one', async () => {
  const { service, files, analyzed } = setUp();
  const heard: unknown[] = [];
  const stop = service.onChange((path) => heard.push([path, service.status(path)?.state]));
  const checks = [service.check(PHOTO), service.check(PHOTO)];
  assert.equal(service.status(PHOTO)?.state, 'checking');
  assert.equal(service.masked(PHOTO), null);
  const [first, second] = await Promise.all(checks);
  assert.equal(first, second);
  assert.equal(analyzed(), 1);
  assert.deepEqual(heard, [
    [PHOTO, 'checking'],
    [PHOTO, 'ready'],
  ]);

  stop();
  files.set(PHOTO, '2');
  assert.equal(service.status(PHOTO), null);
  assert.equal(service.masked(PHOTO), null);
  await service.check(PHOTO);
  assert.ok(service.masked(PHOTO));
  assert.equal(analyzed(), 2);
  assert.equal(heard.length, 2);
});

test('keeps sixteen copies', async () => {
  const { service, files } = setUp();
  const paths = Array.from({ length: 17 }, (_, index) => `${FOLDER}/${index}.png`);
  for (const path of paths) {
    files.set(path, '1');
    await service.check(path);
  }
  assert.deepEqual(
    paths.filter((path) => !service.masked(path)),
    [paths[0]],
  );
});

test('a message brings the covered copies of its images, and goes without those that fail', async () => {
  const { service, files } = setUp({
    deps: { read: (path) => (path.endsWith('broken.gif') ? fail() : new Uint8Array(1)) },
  });
  const names = ['photo.png', 'broken.gif', 'gone.webp', 'refused.jpg', 'notes.pdf', 'SCAN.JPEG'];
  for (const name of names) files.set(`${FOLDER}/${name}`, '1');
  files.delete(`${FOLDER}/gone.webp`);
  const attached = names.map((name) => attachmentLine({ name, path: `${FOLDER}/${name}` }));

  const images = await attachedImages(service).forMessage(['Look', '', ...attached].join('\n'));
  assert.equal(images.length, 2);
  const policy = new MaskedImagePolicy();
  for (const image of images) assert.equal(policy.verify(image).data, service.masked(PHOTO)!.data);
  assert.throws(() => policy.verify({ type: 'image', ...service.masked(PHOTO)! }));
  assert.deepEqual(await attachedImages(service).forMessage('Look at photo.png'), []);

  const lostAfterCheck = { check: (path: string) => service.check(path), image: fail };
  assert.deepEqual(await attachedImages(lostAfterCheck).forMessage(attached[0]!), []);
});

/** A white image on a disk of one file. The user is called Mara Tollin. */
function setUp({ analysis, deps }: { analysis?: Partial<ImageAnalysis>; deps?: Partial<ImageCheckDeps> } = {}) {
  const files = new Map([[PHOTO, '1']]);
  let analyzed = 0;
  const service = new ImageCheckService({
    engine: {
      async analyze() {
        analyzed++;
        const rgba = new Uint8Array(WIDTH * HEIGHT * 4).fill(255);
        return { width: WIDTH, height: HEIGHT, rgba, lines: [], faces: [], ...analysis };
      },
    },
    stat(path) {
      if (path.endsWith('refused.jpg')) throw new EntryError('invalid_args');
      const revision = files.get(path);
      return revision === undefined ? null : { revision, size: 1 };
    },
    read: () => new Uint8Array(1),
    detect: (text) => text.replace('Mara Tollin', '__PII_FULL_NAME__'),
    ...deps,
  });
  return { service, files, analyzed: () => analyzed };
}

function line(...words: [text: string, x: number, y: number, width: number][]): ImageAnalysis['lines'][number] {
  return {
    text: words.map(([text]) => text).join(' '),
    words: words.map(([text, x, y, width]) => ({ text, box: { x, y, width, height: 1 } })),
  };
}

/** The rows of a PNG with one block of pixels: `#` is a black pixel, `.` a white one. */
function drawing(data: string): string[] {
  const png = Buffer.from(data, 'base64');
  const pixelsAt = png.indexOf('IDAT') + 4;
  const rows = inflateSync(png.subarray(pixelsAt, pixelsAt + png.readUInt32BE(pixelsAt - 8)));
  const rowBytes = png.readUInt32BE(16) * 4 + 1;
  const signs: Record<string, string> = { '000000ff': '#', ffffffff: '.' };
  return Array.from({ length: png.readUInt32BE(20) }, (_, y) => {
    const row = rows.subarray(y * rowBytes + 1, (y + 1) * rowBytes).toString('hex');
    return row.replace(/.{8}/g, (pixel) => signs[pixel] ?? '?');
  });
}
