import type { Engine } from '../engine/engine.ts';

/** Lets the host page use something of the system without a question to the user. Gives the running engine. */
export async function grantToHostPage(starting: Promise<Engine>, ...names: string[]): Promise<Engine> {
  const engine = await starting;
  const { protocol, hostTarget } = engine;
  const { result } = await protocol.send('Runtime.evaluate', { expression: 'origin' }, hostTarget.sessionId);
  for (const name of names) {
    await protocol.send('Browser.setPermission', { permission: { name }, setting: 'granted', origin: result.value });
  }
  return engine;
}
