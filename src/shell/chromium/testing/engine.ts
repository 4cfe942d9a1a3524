import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { cp, mkdir, mkdtemp, rename, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import type { HostPage, Protocol } from '../contract.ts';
import { type Engine, startEngine } from '../engine/engine.ts';
import { HOST_VERSION } from '../engine/host-server.ts';
import { WindowPlace } from '../window/places.ts';

export interface TestEngine {
  readonly engine: Engine;
  readonly protocol: Protocol;
  readonly host: HostPage;
  /** A place in the window whose page is not opened yet. */
  openPlace(partition?: string): WindowPlace;
  close(): Promise<void>;
}

/** A real engine in a temporary profile, without a window unless there is a display for it. */
export async function startTestEngine({ headless = true } = {}): Promise<TestEngine> {
  const profile = await mkdtemp(join(tmpdir(), 'zivra-engine-'));
  await copyReadyProfile(profile);
  const engine = await start(profile, headless);
  return {
    engine,
    protocol: engine.protocol,
    host: engine.host,
    openPlace: (partition = 'persist:test') => new WindowPlace(engine, { partition }),
    async close() {
      await engine.close();
      await rm(profile, { recursive: true, force: true, maxRetries: 10 });
    },
  };
}

/** Far more tests than processors may start engines at the same time. */
const START_LIMIT_MS = 110_000;

const CACHE = new URL('../../../../node_modules/.cache/zivra/', import.meta.url);
const READY_PROFILE = fileURLToPath(new URL(`engine-profile-${HOST_VERSION}`, CACHE));

/** Installing the host page takes seconds, so tests start from a copy of a profile that has it. */
export async function copyReadyProfile(profile: string): Promise<void> {
  await makeReadyProfile();
  if (process.platform !== 'linux') return cp(READY_PROFILE, profile, { recursive: true });
  // To the engine, icons of another date are new ones: it would renew its entry in the desktop's menu, and start no page
  // meanwhile. Node's own copy is off by a millisecond.
  await mkdir(profile, { recursive: true });
  await promisify(execFile)('cp', ['-a', `${READY_PROFILE}/.`, profile]);
}

/** Once for all tests. Whoever runs many at a time calls it first, or each of them installs the page by itself. */
export async function makeReadyProfile(): Promise<void> {
  if (existsSync(READY_PROFILE)) return;
  await mkdir(dirname(READY_PROFILE), { recursive: true });
  const own = await mkdtemp(`${READY_PROFILE}-`);
  try {
    const engine = await start(own);
    await engine.close();
    await rename(own, READY_PROFILE);
  } catch (error) {
    await rm(own, { recursive: true, force: true, maxRetries: 10 });
    if (!existsSync(READY_PROFILE)) throw error; // else another test file was quicker
  }
}

function start(profile: string, headless = true): Promise<Engine> {
  const executable = process.env.ZIVRA_CHROMIUM ?? 'chromium';
  return startEngine({ executable, profile, name: 'Test', headless, startLimitMs: START_LIMIT_MS });
}

/** Looks again and again, long enough for a busy machine. */
export async function until(is: () => unknown): Promise<void> {
  const deadline = Date.now() + 40_000;
  while (!(await is())) {
    if (Date.now() > deadline) throw new Error(`it never came true: ${is}`);
    await sleep(5);
  }
}
