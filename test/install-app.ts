import { randomUUID } from 'node:crypto';
import type { DrivenPage } from './driver/page.ts';

/** Writes an app with one view on the virtual disk and installs it from there, in place of an earlier version. */
export async function installApp(ui: DrivenPage, id: string, view: string): Promise<void> {
  const lists = { actions: [], profiles: [], collections: [], scripts: [] };
  const manifest = { formatVersion: 2, id, name: id, ...lists, views: [{ name: 'main', entry: 'view.js' }] };
  const folder = `/apps/${id}`;
  await ui.evaluate(`api.invoke('set_native_ui_response', 'accessAction', 'allow')`);
  await call(ui, 'fs.mkdir', { path: folder, parents: true, requestKey: randomUUID() });
  for (const [name, content] of [
    ['manifest.json', JSON.stringify(manifest)],
    ['view.js', view],
  ]) {
    const path = `${folder}/${name}`;
    const expectedRevision = await revisionOf(ui, path);
    await call(ui, 'fs.write', { path, content, expectedRevision, requestKey: randomUUID() });
  }
  await call(ui, 'apps.load', { path: folder, expectedRevision: await revisionOf(ui, folder) });
}

async function revisionOf(ui: DrivenPage, path: string): Promise<string | null> {
  const { entry } = await call<{ entry: { revision: string } | null }>(ui, 'fs.stat', { path });
  return entry?.revision ?? null;
}

/** As the chat calls it. */
async function call<Result>(ui: DrivenPage, name: string, args: object): Promise<Result> {
  const answer = `cap.app('chat').call('${name}', ${JSON.stringify(args)})`;
  const { ok, result, ...refusal } = await ui.evaluate<{ ok: boolean; result: Result }>(answer);
  if (!ok) throw new Error(`${name} is refused: ${JSON.stringify(refusal)}`);
  return result;
}
