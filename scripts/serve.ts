/** `npm run dev` and `npm run demo`: the program as an unpackaged build, beside the server of its pages. */
import { mkdirSync } from 'node:fs';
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
const { code } = await run(packagedNode, [...program.args, `--driver=${folder}/${mode}.sock`, ...rest], {
  ...env,
  ...program.env,
  ...(isDemo && { ZIVRA_DEMO: '1', ZIVRA_TEST_MODEL: 'demo' }),
});
process.exit(code ?? 1);
