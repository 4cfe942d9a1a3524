/*
 * Decides whether a scheduled run could start now, by resolving quietly or throwing an EntryError.
 * Cheap local checks come first, then the catalog is read, and what may have changed during that
 * wait is checked again. The last step compares the model with the catalog just read.
 */
import type { AccessService } from '../../../../platform/access/index.ts';
import { EntryError } from '../../../../platform/registry/index.ts';
import { formatModelRef, type ModelRef, parseModelRef } from '../../../../shared/models/model-ref.ts';
import type { AppDefinition, ModelCatalog } from '../../../../shared/sdk/index.ts';

/** Whether an agent run could be started so now. Starts none. */
export async function checkScheduledTarget(
  appId: string,
  target: { profile: string; model: string },
  definition: Pick<AppDefinition, 'actions' | 'profiles'>,
  access: Pick<AccessService, 'available' | 'check'>,
  runtime: { modelPicker(appId: string): Promise<ModelCatalog> },
  isCurrent: () => boolean,
): Promise<void> {
  if (!definition.profiles.some((profile) => profile.name === target.profile)) throw new EntryError('unavailable');
  const model = parseModelRef(target.model);
  const isOff = ({ connection }: ModelRef) => access.check(appId, connection, 'ai.use') === 'off';
  // The test for a parsed model stands before isOff, which needs its connection.
  if (!definition.actions.includes('ai.use') || !model || isOff(model)) throw new EntryError('denied');
  const offered = await runtime.modelPicker(appId);
  // The app may have been replaced or disabled during the await, so the earlier answers no longer
  // count.
  if (!isCurrent() || !access.available(appId)) throw new EntryError('unavailable');
  if (isOff(model)) throw new EntryError('denied');
  requireOffered(offered, model);
}

export function requireOffered({ connections }: ModelCatalog, model: ModelRef): void {
  // The reference is formatted again from its parts, so the comparison doesn't depend on how the
  // caller wrote it. Connection and reference must both match within the same catalog group.
  const ref = formatModelRef(model);
  const isOffered = connections.some(
    ({ connection, models }) => connection === model.connection && models.some((it) => it.ref === ref),
  );
  if (!isOffered) throw new EntryError('unavailable', 'This model is unavailable.');
}
