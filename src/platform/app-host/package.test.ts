/*
 * Records what importing `package.ts` resolves, to show that it needs only the shared, app host
 * and registry sources.
 */
import assert from 'node:assert/strict';
import { registerHooks } from 'node:module';
import { test } from 'node:test';

test('archives can be judged where there are neither windows nor databases', async () => {
  const loaded: string[] = [];
  const hooks = registerHooks({
    resolve(specifier, context, next) {
      const found = next(specifier, context);
      loaded.push(found.url);
      return found;
    },
  });
  // Imported only now, because a static import would be resolved before the hook exists.
  const { parseAppZip } = await import('./package.ts');
  hooks.deregister();
  assert(loaded.some((url) => url.endsWith('/app-zip.ts')));
  assert.deepEqual(
    loaded.filter((url) => /\/src\/(?!shared|platform\/(?:app-host|registry)\/)|sqlite/.test(url)),
    [],
  );
  await assert.rejects(parseAppZip(new Uint8Array()), { code: 'invalid_args' });
});
