import { join } from 'node:path';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { ZIVRA_HOMEPAGE_URL } from './src/platform/config/index.ts';

export default defineConfig({
  root: join(import.meta.dirname, 'ui'),
  plugins: [react()],
  define: { HOMEPAGE_URL: JSON.stringify(ZIVRA_HOMEPAGE_URL) },
  build: {
    outDir: 'build',
    target: 'esnext',
    rolldownOptions: {
      input: ['index.html', 'rail-overlay.html', 'live-view-host.html'].map((page) =>
        join(import.meta.dirname, 'ui', page),
      ),
    },
    // The policy of the built page admits no inline script, and the engine is new enough to need no polyfill.
    modulePreload: { polyfill: false },
  },
});
