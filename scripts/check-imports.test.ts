/*
 * Tests the import borders by giving checkImports a path and a single statement, as if that
 * statement stood in the file at that path. A table lists for each kind of file what must pass and
 * what must be refused, and a loop turns each row into a test. Paths are only compared as text, so
 * the files they name need not exist. A last test fixes the wording of a finding, which the table
 * leaves open.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { checkImports } from './check-imports.ts';

/**
 * Some borders let a type through where they refuse a value, so the two forms are kept apart. An
 * example is `../fork-connector.ts`, which the connector may import as a type but not as a value.
 */
const type = (path: string) => `import type { A } from '${path}';`;
/**
 * Relative paths count from the folder of the case's path: in `src/platform/db/internal/key.ts`,
 * `../index.ts` means `src/platform/db/index.ts`.
 */
const value = (path: string) => `import { a } from '${path}';`;

/**
 * The path of a case decides which border applies, which folder counts as its own module, and
 * whether the file is a test or belongs to the connector. A new rule needs statements on both
 * sides of it: those allowed show that it is not too strict, those refused that it takes hold.
 */
const cases: { name: string; path: string; allowed: string[]; refused?: string[] }[] = [
  {
    name: 'a platform module',
    path: 'src/platform/db/internal/key.ts',
    allowed: [
      value('./tables.ts'),
      value('../index.ts'),
      value('../../../shared/a.ts'),
      value('../../registry/index.ts'),
      value('../../ingress/ipc/index.ts'),
      type('../../../shell/chromium/contract.ts'),
      value('node:fs'),
    ],
    refused: [
      value('../../registry/internal/entry.ts'),
      `const a = await import('../../registry/internal/entry.ts');`,
      `export { a } from '../../registry/internal/entry.ts';`,
      type('../../registry/internal/entry.ts'),
      value('../../../shell/chromium/index.ts'),
      value('../../../shell/memory/index.ts'),
      value('../../../capabilities/web/index.ts'),
      type('../../../app/index.ts'),
    ],
  },
  {
    name: 'two modules of the ingress are two modules',
    path: 'src/platform/ingress/ipc/index.ts',
    allowed: [value('./internal/a.ts')],
    refused: [value('../remote/internal/a.ts')],
  },
  {
    name: 'the process that speaks with phones',
    path: 'src/platform/ingress/remote/internal/connector/entry.ts',
    allowed: [
      value('./connector.ts'),
      value('../protocol/frames.ts'),
      value('../secure-session/prologue.ts'),
      value('../../../../../shared/sdk/schemas.ts'),
      type('../../../../../shell/types.ts'),
      type('../fork-connector.ts'),
      value('ws'),
      value('typebox/schema'),
      value('node:crypto'),
    ],
    refused: [
      value('../fork-connector.ts'),
      value('../phone-entries/bundle.ts'),
      value('../../index.ts'),
      value('../../../../logging/index.ts'),
      value('../../../../../shared/sdk/index.ts'),
      value('sharp'),
    ],
  },
  {
    name: 'what that process loads of the shared code',
    path: 'src/shared/sdk/matches-schema.ts',
    allowed: [value('./schemas.ts'), value('typebox'), type('./entry.ts')],
    refused: [value('./entry.ts'), value('zustand'), value('node:fs')],
  },
  {
    name: 'a test of that process',
    path: 'src/platform/ingress/remote/internal/connector/entry.test.ts',
    allowed: [value('../fork-connector.ts'), value('../../../../../../test/phone-link/relay.ts')],
  },
  {
    name: 'a capability',
    path: 'src/capabilities/web/index.ts',
    allowed: [
      value('./internal/a.ts'),
      value('../../shared/a.ts'),
      value('../../shell/types.ts'),
      value('../../platform/db/index.ts'),
    ],
    refused: [
      value('../../shell/chromium/index.ts'),
      value('../clock/index.ts'),
      type('../clock/index.ts'),
      value('../../platform/db/schema.ts'),
    ],
  },
  {
    name: 'the shell',
    path: 'src/shell/chromium/index.ts',
    allowed: [value('../types.ts'), value('../../shared/a.ts'), value('node:fs')],
    refused: [type('../../platform/db/index.ts')],
  },
  {
    name: 'the composition root',
    path: 'src/app/compose.ts',
    allowed: [
      value('../platform/db/index.ts'),
      value('../platform/db/schema.ts'),
      value('../shell/chromium/index.ts'),
      value('../../services/account/index.ts'),
    ],
    refused: [value('../platform/db/internal/key.ts'), value('../../services/account/api.ts')],
  },
  {
    name: 'shared code',
    path: 'src/shared/a.ts',
    allowed: [value('./b.ts'), value('typebox')],
    refused: [value('node:fs'), value('fs'), value('react'), type('../shell/types.ts')],
  },
  {
    name: 'a service',
    path: 'services/account/index.ts',
    allowed: [value('./api.ts'), value('../../src/shared/a.ts'), value('node:http')],
    refused: [value('../relay/index.ts'), value('../../src/platform/db/index.ts'), type('../../src/shell/types.ts')],
  },
  {
    name: 'the user interface',
    path: 'ui/chat/page.tsx',
    allowed: [value('../styles/a.ts'), value('../../src/shared/a.ts'), value('react')],
    refused: [type('../../src/platform/db/index.ts')],
  },
  {
    name: 'a test beside its subject',
    path: 'src/platform/db/internal/key.test.ts',
    allowed: [
      value('./key.ts'),
      value('../../../shell/memory/index.ts'),
      value('../../../shell/chromium/testing/pages.ts'),
      value('../../../../test/driver/index.ts'),
    ],
    refused: [value('../../registry/internal/entry.ts')],
  },
  {
    name: 'a helper of tests',
    path: 'src/capabilities/web/internal/testing-pages.ts',
    allowed: [value('../../../shell/memory/index.ts'), value('../../../platform/access/testing.ts')],
  },
  { name: 'a test of shared code', path: 'src/shared/a.test.ts', allowed: [value('node:test')] },
  { name: 'the entry module', path: 'src/main.ts', allowed: [value('./platform/db/internal/key.ts')] },
];

// A case without `refused` only shows what passes, as for the entry module, which no border names.
for (const { name, path, allowed, refused = [] } of cases) {
  // One test for each case, so a failure is reported under the kind of file it concerns.
  test(name, () => {
    // The statement itself is the message, since a bare comparison of lists would not tell which
    // one of the case failed.
    for (const source of allowed) assert.deepEqual(checkImports(path, source), [], source);
    // Exactly one finding is asked for, so an import that breaks both its border and the
    // connector's rule must not be reported twice. For example, `../../registry/internal/entry.ts`
    // seen from the db module becomes `src/platform/registry/internal/entry.ts`, which is neither
    // its own module, shared code nor an index.ts, and gives one line.
    for (const source of refused) assert.equal(checkImports(path, source).length, 1, source);
  });
}

// The table counts findings only, so the text is held here.
test('a finding names the file, the import and the rule', () => {
  // The import is named by its path in the project, not as it was written: `../app/index.ts` seen
  // from `src/shared` is `src/app/index.ts`.
  assert.deepEqual(checkImports('src/shared/a.ts', value('../app/index.ts')), [
    'src/shared/a.ts imports src/app/index.ts: src/shared may import only itself, nothing of Node or of the browser',
  ]);
});
