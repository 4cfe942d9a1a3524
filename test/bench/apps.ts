/*
 * Measures two waits of an installed app, the opening of its view and a run of its script, and
 * yields each beside the time the engine needs for an empty page. That floor shows how much of a
 * wait is the program's own on the machine at hand. Both use one running program and one installed
 * app.
 */
import { startApp } from '../driver/index.ts';
import { installApp } from '../install-app.ts';
import { measure, type Wait } from '../measure.ts';

const ROUNDS = 9;
const VIEW = 'export const mount = () => () => {};';
const SCRIPT = 'export default async ({ text }) => ({ text });';

export default async function* (): AsyncGenerator<Wait> {
  await using app = await startApp({ mode: 'demo' });
  const ui = await app.view('http://localhost:');
  const { revision } = await installApp(ui, 'notes', VIEW, SCRIPT);
  const call = async <Result>(name: string, args: object) => {
    const answer = `platform.call('${name}', ${JSON.stringify(args)})`;
    return (await ui.evaluate<{ result: Result }>(answer)).result;
  };
  // The page has to answer an evaluation before the time is taken, as a target may exist before
  // its document can run anything. Closing comes after `time` and isn't counted.
  const openEmptyPage = async (time: () => void) => {
    const { targetId } = await app.engine('Target.createTarget', { url: 'about:blank', hidden: true });
    const { sessionId } = await app.engine('Target.attachToTarget', { targetId, flatten: true });
    await app.engine('Runtime.evaluate', { expression: 'document.title' }, sessionId);
    time();
    await app.engine('Target.closeTarget', { targetId });
  };
  const openView = async (time: () => void) => {
    const { viewId } = await call<{ viewId: string }>('app.open', { appId: 'notes', view: 'main' });
    time();
    await call('app.close', { viewId });
  };
  yield await measure('an app is open', openView, 'the engine opens an empty page', openEmptyPage, ROUNDS);

  const request = { appId: 'notes', script: 'main', definitionRevision: revision, input: { text: '' } };
  // Each run gets a new request key, so that it counts as a request of its own. The promise
  // settles when the watch reports `completed` or an error, and the watch is stopped after a
  // success.
  const runScript = () =>
    ui.evaluate(`(async () => {
      const request = { ...${JSON.stringify(request)}, requestKey: crypto.randomUUID() };
      const { result: { runId } } = await platform.call('scriptRuns.run', request);
      const { promise, resolve, reject } = Promise.withResolvers();
      const hear = ({ state, error }) => (error ? reject(new Error(error)) : state === 'completed' && resolve());
      const stop = platform.watch('scriptRuns.watch', { appId: 'notes', runId }, hear, reject);
      await promise;
      stop();
    })()`);
  yield await measure('a script of an app is done', runScript, 'the engine opens an empty page', openEmptyPage, ROUNDS);
}
