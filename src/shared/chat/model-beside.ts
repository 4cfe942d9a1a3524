import { parseModelRef } from '../models/model-ref.ts';
import type { ChatModelList } from '../sdk/index.ts';

/**
 * Another model of the same account, for a chat whose own is no longer offered: what is said there should not go to another
 * provider by itself.
 */
export function modelBeside(gone: string | null | undefined, { connections }: ChatModelList): string | undefined {
  const account = gone && parseModelRef(gone)?.connection;
  return connections.find(({ connection }) => connection === account)?.models[0]?.ref;
}
