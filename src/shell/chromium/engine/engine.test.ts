import assert from 'node:assert/strict';
import fs from 'node:fs';
import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { StartError } from '../../../shared/start-error.ts';
import { startTestEngine, until } from '../testing/engine.ts';
import { startEngine } from './engine.ts';

const broken: { name: string; program: string; message: RegExp }[] = [
  { name: 'one that ends at once', program: 'exit 3', message: /does not start\. Try whether it opens by itself/ },
  { name: 'one that never answers', program: 'exec sleep 60', message: /not ready within 0\.5 seconds\. Close other/ },
  {
    name: 'one that is too old',
    program: `printf '{"id":2,"result":{"product":"Chrome/90.1"}}\\0' >&4; exec sleep 60`,
    message: /Chromium 90 is too old\. Update it/,
  },
];

for (const { name, program, message } of broken) {
  test(`an engine that does not do: ${name}`, async () => {
    const folder = await mkdtemp(join(tmpdir(), 'zivra-engine-'));
    const executable = join(folder, 'chromium');
    await writeFile(executable, `#!/bin/sh\n${program}\n`);
    await chmod(executable, 0o755);
    const options = { executable, profile: join(folder, 'profile'), name: 'Test', headless: true, startLimitMs: 500 };
    await assert.rejects(startEngine(options), (error) => error instanceof StartError && message.test(error.message));
    await rm(folder, { recursive: true });
  });
}

test('a profile that cannot be written is named', async () => {
  const options = { executable: 'true', profile: '/dev/null/profile', name: 'Test', headless: true };
  await assert.rejects(startEngine(options), /The folder \/dev\/null\/profile cannot be written\. Make it writable/);
});

test('a full disk is named', async (t) => {
  const profile = await mkdtemp(join(tmpdir(), 'zivra-engine-'));
  t.after(() => rm(profile, { recursive: true }));
  const { mock } = t.mock.method(fs, 'statfsSync', () => ({ bavail: 100, bsize: 4096 }));
  syncBuiltinESMExports();
  const start = startEngine({ executable: 'true', profile, name: 'Test', headless: true });
  mock.restore();
  syncBuiltinESMExports();
  await assert.rejects(start, /The disk that holds .+ is full\. Free some space/);
});

test('200 views come and go, and nothing of them stays', async (t) => {
  const { protocol, openPlace, close } = await startTestEngine();
  t.after(close);
  await openPlace('memory').open(); // the others share its process
  const targets = async () => (await protocol.send('Target.getTargets', { filter: [{}] })).targetInfos.length;
  const before = await targets();
  for (let round = 0; round < 10; round++) {
    const places = Array.from({ length: 20 }, () => openPlace('memory'));
    await Promise.all(places.map((place) => place.open()));
    if (round === 0) assert.ok((await targets()) >= before + 20);
    await Promise.all(places.map((place) => place.close()));
  }
  await until(async () => (await targets()) === before);
});
