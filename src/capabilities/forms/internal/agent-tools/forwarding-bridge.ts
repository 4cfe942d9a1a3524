import type { BrowserBridge } from '../browser-bridge.port.ts';

type Operation = (...args: unknown[]) => Promise<unknown>;

/**
 * Asks for the bridge at each operation. Whether that one can open the frame of a form is known after the first call,
 * such as `init`.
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
      if (name === 'promoteFormFrameToTopLevel' && last && !(name in last)) return undefined;
      return (...args: unknown[]) => forward(name, args);
    },
  });
}
