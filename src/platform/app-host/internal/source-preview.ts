import { randomUUID } from 'node:crypto';
import type { ViewDescriptor } from '../../../shared/platform-contracts/apps.ts';
import type { AccessService } from '../../access/index.ts';
import type { ViewSandboxes } from './contract.ts';
import type { PackageSnapshot } from './package-snapshot.ts';

const MAX_NAME = 100;

/** A view of an app that is not installed, run to be looked at. */
export interface SourcePreview {
  readonly view: ViewDescriptor;
  /** Leaves nothing of it behind. */
  close(): Promise<void>;
}

export interface PreviewDeps {
  access: Pick<AccessService, 'register'>;
  sandboxes: ViewSandboxes;
}

/**
 * Runs the view under an identity of its own that may do nothing, so whatever it asks of the program is refused.
 * `requireLive` throws when nobody wants the preview any more.
 */
export async function openSourcePreview(
  source: PackageSnapshot,
  view: string,
  { access, sandboxes }: PreviewDeps,
  requireLive: () => void,
): Promise<SourcePreview> {
  const appId = `preview-${randomUUID()}`;
  const name = previewName(source.definition.name);
  const { formatVersion, views } = source.definition;
  const nothing = { actions: [], uses: [], profiles: [], collections: [], scripts: [], schedules: [] };
  const snapshot = source.redefined({ formatVersion, id: appId, name, views, ...nothing });

  await using opened = new AsyncDisposableStack();
  const service = sandboxes.register(snapshot.definition, snapshot.revision, snapshot);
  opened.defer(() => service.unregister());
  opened.defer(() => service.stop());
  const description = 'Temporary view preview; SDK actions are disabled.';
  const admission = access.register({ apps: [{ id: appId, name, description, connectors: [], actions: [] }] });
  opened.defer(() => admission.unregister());

  const { viewId } = await sandboxes.open(appId, view);
  requireLive();
  const owned = opened.move();
  return {
    view: { viewId, appId, revision: snapshot.revision, view, runtime: 'sandbox', module: null },
    close: () => owned.disposeAsync(),
  };
}

/** As much of the app's name as fits in whole characters. A name is bounded in code points, of which one may have many. */
function previewName(name: string): string {
  let shown = '';
  for (const { segment } of new Intl.Segmenter().segment(`Preview: ${name}`)) {
    if ([...shown, ...segment].length > MAX_NAME) break;
    shown += segment;
  }
  return shown;
}
