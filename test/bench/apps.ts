/** What small apps cost, each figure beside an empty page or an empty program in the same run. */
import { randomBytes } from 'node:crypto';
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

process.env.LOG_LEVEL ??= 'error'; // read when the files below are loaded
const { openDatabases } = await import('../../src/app/schema/testing.ts');
const { PackageStore } = await import('../../src/platform/app-host/index.ts');
const { testAsset, testPackage } = await import('../../src/platform/app-host/testing.ts');
const { compare } = await import('../compare.ts');
const { startApp } = await import('../driver/index.ts');
const { installApp } = await import('../install-app.ts');

const APPS = 20;
const APP_BYTES = 1_000_000;

{
  await using app = await startApp({ mode: 'demo' });
  const ui = await app.view('http://localhost:');
  const view = 'export const mount = () => () => {};';
  const { revision } = await installApp(ui, 'notes', view, 'export default async ({ text }) => ({ text });');
  const call = async <Result>(name: string, args: object) => {
    const answer = `platform.call('${name}', ${JSON.stringify(args)})`;
    return (await ui.evaluate<{ result: Result }>(answer)).result;
  };
  const openEmptyPage = async (time: () => void) => {
    const { targetId } = await app.engine('Target.createTarget', { url: 'about:blank', hidden: true });
    const { sessionId } = await app.engine('Target.attachToTarget', { targetId, flatten: true });
    await app.engine('Runtime.evaluate', { expression: 'document.title' }, sessionId);
    time();
    await app.engine('Target.closeTarget', { targetId });
  };
  const options = { rounds: 9, otherName: 'an empty page' };
  await compare(
    'the view of an app until it is ready',
    async (time) => {
      const { viewId } = await call<{ viewId: string }>('app.open', { appId: 'notes', view: 'main' });
      time();
      await call('app.close', { viewId });
    },
    openEmptyPage,
    options,
  );
  await compare(
    'a script from its request to its result',
    async () => {
      const request = { appId: 'notes', script: 'main', definitionRevision: revision, input: { text: '' } };
      await ui.evaluate(`(async () => {
        const request = { ...${JSON.stringify(request)}, requestKey: crypto.randomUUID() };
        const { result: { runId } } = await platform.call('scriptRuns.run', request);
        const { promise, resolve, reject } = Promise.withResolvers();
        const hear = ({ state, error }) => (error ? reject(new Error(error)) : state === 'completed' && resolve());
        const stop = platform.watch('scriptRuns.watch', { appId: 'notes', runId }, hear, reject);
        await promise;
        stop();
      })()`);
    },
    openEmptyPage,
    options,
  );
}

const folder = await mkdtemp(join(tmpdir(), 'zivra-bench-'));
const [full, empty] = [join(folder, 'full'), join(folder, 'empty')];
await mkdir(join(full, 'ZIVRA Test'), { recursive: true });
await mkdir(empty);
{
  using files = openDatabases(join(full, 'ZIVRA Test'), { hasKeyring: false });
  const db = files.apps.get();
  const packages = new PackageStore(() => db);
  const install = db.prepare(`INSERT INTO app_installations VALUES (?, ?, 'Notes', 'imported', 'enabled', 0, 0)`);
  for (let number = 1; number <= APPS; number++) {
    const app = testPackage({ id: `notes-${number}` }, [testAsset('view.js', randomBytes(APP_BYTES))]);
    install.run(app.definition.id, packages.putSnapshot(app));
  }
}
const start = (userData: string) => async (time: () => void) => {
  await using app = await startApp({ mode: 'demo', userData });
  await (await app.view('http://localhost:')).waitFor('document.getElementById("root").childElementCount');
  time();
};
await compare(`the start with ${APPS} apps of 1 MB`, start(full), start(empty), { otherName: 'the start without any' });
await rm(folder, { recursive: true, force: true });
