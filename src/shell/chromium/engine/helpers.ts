import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from '../contract.ts';

export interface LostHelper {
  kind: 'gpu' | 'utility';
  reason: string;
}

/** The processes that live as long as the engine, by the names it gives them. */
const HELPERS = new Map<string, LostHelper>([
  ['GPU', { kind: 'gpu', reason: 'exited' }],
  ['network.mojom.NetworkService', { kind: 'utility', reason: 'network service exited' }],
]);

/** The engine replaces a lost one and tells nobody, so it is asked now and then. A question takes it half a millisecond. */
const LOOK_AGAIN_MS = 3000;

/** Ends with the engine. */
export async function watchHelpers(protocol: Protocol, onLost: (helper: LostHelper) => void): Promise<void> {
  let known = new Map<string, number>();
  while (!protocol.isClosed) {
    const { processInfo } = await protocol.send('SystemInfo.getProcessInfo');
    const running = new Map(processInfo.map(({ type, id }) => [type, id]));
    for (const [type, helper] of HELPERS) {
      if (known.has(type) && known.get(type) !== running.get(type)) onLost(helper);
    }
    known = running;
    await sleep(LOOK_AGAIN_MS, null, { ref: false });
  }
}
