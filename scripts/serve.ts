/** `npm run dev` and `npm run demo`: the program as an unpackaged build, beside the server of its pages. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { AccessService } from '../test/phone-link/access-service.ts';
import { Relay } from '../test/phone-link/relay.ts';
import { packagedNode, run } from './set-up.mjs';
import { prepareUnpackaged } from './unpackaged.ts';

const [mode, ...rest] = process.argv.slice(2);
const env = { ...process.env }; // before Vite changes it
const isDemo = mode === 'demo';

const port = Number(env.ZIVRA_DEV_PORT || (isDemo ? 0 : 5173));
const program = await prepareUnpackaged(isDemo ? 'demo' : 'dev', port).catch((error: Error) => {
  console.error(`The pages cannot be served: ${error.message}. ZIVRA_DEV_PORT can name another port.`);
  process.exit(1);
});
// `npm run look` finds the program here. The path is relative, since a socket's must be short.
const folder = 'node_modules/.cache/zivra';
mkdirSync(folder, { recursive: true });
const demo = isDemo && { ZIVRA_DEMO: '1', ZIVRA_TEST_MODEL: 'demo', ...(await startPhoneService()) };
const { code } = await run(packagedNode, [...program.args, `--driver=${folder}/${mode}.sock`, ...rest], {
  ...env,
  ...program.env,
  ...demo,
});
process.exit(code ?? 1);

/** Through it the demo is reached by `npm run phone`, which finds the address in the file. */
async function startPhoneService(): Promise<Record<string, string>> {
  // The key lets the desktop of an earlier demo in again.
  const { url } = await Relay.start(0, new AccessService('demo'));
  writeFileSync(`${folder}/relay-url`, url);
  return { ZIVRA_REMOTE_ENVIRONMENT: 'development', ZIVRA_REMOTE_ACCESS_URL: url };
}
