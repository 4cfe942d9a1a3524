import type { HostPage } from '../contract.ts';

/** A picture of a view waits for the window's next frame, and a window at rest draws none. */
export async function whilePainting<Result>(host: HostPage, capture: () => Promise<Result>): Promise<Result> {
  await host.call('keepPainting', true);
  try {
    return await capture();
  } finally {
    host.call('keepPainting', false).catch(() => {}); // the window may be gone
  }
}
