import type { BrowserBridge } from '../browser-bridge.port.ts';

type Operation = (...args: unknown[]) => Promise<unknown>;

const OPTIONAL_OPERATIONS = ['evaluateIsolated', 'resolveSnapshotRef', 'promoteFormFrameToTopLevel'];

/**
 * Asks for the bridge at each operation. Whether that one has an optional operation is known after the first call, such
 * as `init`; until then it is taken to have them all.
 */
export function forwardingBridge(current: () => Promise<BrowserBridge>): BrowserBridge {
  let last: BrowserBridge | undefined;
  const forward = async (name: string, args: unknown[]) => {
    const bridge = await current();
    last = bridge;
    const operation = Reflect.get(bridge, name) as Operation | undefined;
    if (!operation) throw new Error(`The current page does not support ${name}`);
    await bridge.init();
    return operation.apply(bridge, args);
  };
  return new Proxy({} as BrowserBridge, {
    get(_target, name) {
      if (typeof name === 'symbol' || name === 'then') return undefined; // it can be awaited and printed
      if (last && !(name in last) && OPTIONAL_OPERATIONS.includes(name)) return undefined;
      return (...args: unknown[]) => forward(name, args);
    },
  });
}
