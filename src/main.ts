import { readFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { createChromiumShell } from './shell/chromium/index.ts';

const root = join(import.meta.dirname, '..');
const argument = (name: string) => process.argv.find((it) => it.startsWith(`--${name}=`))?.slice(name.length + 3);

// A start counts as packaged unless the command line says otherwise; no setting can change that.
const isPackaged = !process.argv.includes('--unpackaged');
const shell = createChromiumShell({ root, version: '0.1.0', isPackaged, driver: argument('driver') });
const isTestMode = !isPackaged && process.env.ZIVRA_TEST_MODE === '1';
shell.app.setName(isPackaged ? 'ZIVRA' : isTestMode ? 'ZIVRA Test' : 'ZIVRA Dev');
shell.app.on('allWindowsClosed', () => shell.app.quit());
await shell.app.whenReady();

const types: Record<string, string> = { '.js': 'text/javascript', '.css': 'text/css', '.woff2': 'font/woff2' };
shell.session().handleScheme('app', async ({ url }) => {
  const file = join('/', new URL(url).pathname.slice(1) || 'index.html');
  const body = await readFile(join(root, 'ui/build', file));
  return { status: 200, headers: { 'content-type': types[extname(file)] ?? 'text/html' }, body };
});
const window = shell.createWindow({ width: 1280, height: 800, minWidth: 900, minHeight: 600, title: 'Zivra' });
const view = shell.createView();
window.addView(view);
const fill = () => view.setBounds({ x: 0, y: 0, ...window.contentSize() });
window.on('resize', fill);
fill();
await view.page.load(isPackaged ? 'app://local/' : `http://localhost:${process.env.ZIVRA_DEV_PORT || 5173}`);
