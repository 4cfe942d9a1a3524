import { untilAborted } from '../../../../platform/network/index.ts';
import type { BrowserBridge } from '../browser-bridge.port.ts';
import type { FieldIndex } from './field-index.ts';

type Operation = (...args: unknown[]) => Promise<unknown>;

/** They begin with the number of an element. */
const ON_ELEMENTS = ['callOnRef', 'resolveNode', 'tagName', 'click', 'scrollToCenter', 'checkByBackendId', 'upload'];

/**
 * The page as an action works on it: its fields keep their numbers when the page builds them anew, nothing is done to the
 * document that may come after it, and no wait outlasts the run.
 */
export function heldPage(bridge: BrowserBridge, index: FieldIndex, signal: AbortSignal): BrowserBridge {
  const operation = (name: string) => Reflect.get(bridge, name) as Operation;
  const perform = async (name: string, args: unknown[]) => {
    const isOnElement = ON_ELEMENTS.includes(name);
    const element = isOnElement ? await index.currentElement(args[0] as number) : await index.requireDocument();
    signal.throwIfAborted(); // or a key would still be pressed after the end of the run
    if (element === null) throw new Error('the page no longer has this field — re-scan the form');
    return operation(name).apply(bridge, isOnElement ? [element, ...args.slice(1)] : args);
  };
  return new Proxy(bridge, {
    get(_target, name) {
      if (typeof name === 'symbol' || !operation(name)) return undefined;
      return (...args: unknown[]) => untilAborted(signal, () => perform(name, args));
    },
  });
}
