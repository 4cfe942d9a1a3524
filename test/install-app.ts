import { randomUUID } from 'node:crypto';
import type { LoadedApp } from '../src/shared/sdk/index.ts';
import type { DrivenPage } from './driver/page.ts';

const TEXT = {
  type: 'object',
  properties: { text: { type: 'string', maxLength: 100 } },
  required: ['text'],
  additionalProperties: false,
};

/**
 * Writes an app with one view on the virtual disk and installs it from there, in place of an earlier version. It can
 * also have a script, from a text to a text, which knows the time.
 */
export async function installApp(ui: DrivenPage, id: string, view: string, script?: string): Promise<LoadedApp> {
  return call(ui, 'apps.load', await writeApp(ui, id, view, script));
}

/** Only writes it, and gives what names its source. */
export async function writeApp(ui: DrivenPage, id: string, view: string, script?: string) {
  const manifest = {
    formatVersion: 2,
    id,
    name: id,
    actions: ['clock.read'],
    profiles: [],
    collections: [],
    views: [{ name: 'main', entry: 'view.js' }],
    scripts: script ? [{ name: 'main', entry: 'script.js', inputSchema: TEXT, resultSchema: TEXT }] : [],
  };
  const folder = `/apps/${id}`;
  await ui.evaluate(`api.invoke('set_native_ui_response', 'accessAction', 'allow')`);
  await call(ui, 'fs.mkdir', { path: folder, parents: true, requestKey: randomUUID() });
  for (const [name, content] of [
    ['manifest.json', JSON.stringify(manifest)],
    ['view.js', view],
    ...(script ? [['script.js', script]] : []),
  ]) {
    const path = `${folder}/${name}`;
    const expectedRevision = await revisionOf(ui, path);
    await call(ui, 'fs.write', { path, content, expectedRevision, requestKey: randomUUID() });
  }
  return { path: folder, expectedRevision: await revisionOf(ui, folder) };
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
