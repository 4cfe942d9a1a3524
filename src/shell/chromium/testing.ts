/*
 * Gives tests a running engine, its protocol and host page, and a way to make places in it. Each
 * call has a profile of its own, which lasts until close().
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { HostPage, PagePlace, Protocol } from './contract.ts';
import { type Engine, startEngine } from './engine.ts';
import { WindowPlace } from './places.ts';

export interface TestEngine {
  readonly engine: Engine;
  readonly protocol: Protocol;
  readonly host: HostPage;
  /** A place in the window, 400 × 300, whose page is not opened yet. */
  openPlace(partition?: string): PagePlace;
  close(): Promise<void>;
}

/** A real engine without a window, in a temporary profile. */
export async function startTestEngine(): Promise<TestEngine> {
  const profile = await mkdtemp(join(tmpdir(), 'zivra-engine-'));
  const engine = await startEngine({
    executable: process.env.ZIVRA_CHROMIUM ?? 'chromium',
    profile,
    name: 'Test',
    headless: true,
  });
  return {
    engine,
    protocol: engine.protocol,
    host: engine.host,
    // Places made without a partition share this one.
    openPlace: (partition = 'persist:test') => new WindowPlace(engine, partition),
    async close() {
      // The engine goes first, since it still uses the profile. The retries cover files that are
      // released a little late.
      await engine.close();
      await rm(profile, { recursive: true, force: true, maxRetries: 10 });
    },
  };
}
