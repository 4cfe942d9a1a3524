import type { ServerResponse } from 'node:http';
import { extname } from 'node:path';
import { build, type Rolldown } from 'vite';

const TYPES: Record<string, string> = { '.js': 'text/javascript', '.css': 'text/css' };

/** A script for test pages with all that it imports, in memory. */
export interface PageScript {
  /** Loads it, for the end of a page. */
  tag: string;
  /** Answers a request for one of its files. False for any other. */
  answer(url: string, response: ServerResponse): boolean;
}

export async function bundlePageScript(path: string): Promise<PageScript> {
  const bundled = await build({
    configFile: false,
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: { write: false, minify: false, target: 'esnext', rolldownOptions: { input: path } },
  });
  const files = (bundled as Rolldown.RolldownOutput).output;
  const start = files.find((file) => file.type === 'chunk' && file.isEntry)!.fileName;
  return {
    tag: `<script type="module" src="/${start}"></script>`,
    answer(url, response) {
      const file = files.find(({ fileName }) => url === `/${fileName}`);
      if (!file) return false;
      response.setHeader('content-type', TYPES[extname(url)] ?? '');
      response.end(file.type === 'chunk' ? file.code : file.source);
      return true;
    },
  };
}
