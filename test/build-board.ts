import { join } from 'node:path';
import { build, type Rolldown } from 'vite';
import { root } from '../scripts/set-up.mjs';

/** A script that leaves the page with what a file of the interface exports, under this name. */
export async function buildBoard(entry: string, name: string): Promise<{ script: string; styles: string }> {
  const [built] = (await build({
    configFile: false,
    root: join(root, 'ui'),
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: { write: false, lib: { entry, formats: ['iife'], name } },
  })) as Rolldown.RolldownOutput[];
  const { output } = built!;
  const styles = output.filter((it) => it.type === 'asset').map(({ source }) => String(source));
  return { script: output[0].code, styles: styles.join('\n') };
}
