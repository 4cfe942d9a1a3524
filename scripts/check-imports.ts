/** Holds the borders between the folders: who may import what. */
import { globSync, readFileSync } from 'node:fs';
import { isBuiltin } from 'node:module';
import { dirname, join } from 'node:path/posix';
import { parseSync } from 'vite';

/**
 * An import after a relative path has been resolved against the folder of the importing file.
 */
interface Import {
  /** A file of the project, or a package. */
  to: string;
  /**
   * Type imports vanish before the code runs, so some rules are milder for them.
   */
  isType: boolean;
}

/**
 * The first border whose `of` matches the importing file is the one that counts.
 */
interface Border {
  of: RegExp;
  rule: string;
  /**
   * Asked only about files of the project outside the importer's own module; packages are judged
   * before.
   */
  allows(to: string, isType: boolean): boolean;
}

// Modules lie one folder deep, those of the ingress two.
const MODULE = /^(?:src\/(?:platform\/(?:ingress\/)?|capabilities\/)|services\/)[^/]+\//;
/**
 * Matches an index.ts directly in the module's folder, so `src/platform/db/internal/index.ts` is
 * no entry.
 */
const PLATFORM_ENTRY = /^src\/platform\/(?:ingress\/)?[^/]+\/index\.ts$/;
/**
 * Code that only tests and other helpers may import across a border.
 */
const TEST_HELPER = /^test\/|^src\/shell\/(?:memory|chromium\/testing)\/|\/testing(?:-[^/]+)?\.ts$/;

const isShared = (path: string) => path.startsWith('src/shared/');

// What the connector consists of. As none of these files loads another one, nothing else comes in through them.
const CONNECTOR =
  /^src\/(?:platform\/ingress\/remote\/internal\/(?:connector|protocol|secure-session)\/[^/]+|shared\/sdk\/(?:matches-schema|schemas))\.ts$/;
const CONNECTOR_RULE =
  'the process that speaks with phones may load only its own code, the schema library, ws, typebox and Node';

/** Files that no border names may import anything. */
const borders: Border[] = [
  {
    of: /^src\/app\//,
    rule: 'src/app may import anything, but of a module only its index.ts or a schema file beside it',
    // Cutting off the module's folder leaves `schema.ts` of `src/platform/db/schema.ts`, which
    // passes, but `internal/key.ts` of a deeper file, which does not.
    allows: (to) => !MODULE.test(to) || /^(?:index|(?:.+-)?schema)\.ts$/.test(to.replace(MODULE, '')),
  },
  {
    of: /^src\/shell\//,
    rule: 'src/shell may import only itself and src/shared',
    allows: (to) => to.startsWith('src/shell/') || isShared(to),
  },
  {
    of: /^src\/platform\//,
    rule: 'a platform module may import only src/shared, types of src/shell and the index.ts of platform modules',
    // `src/shell/types.ts` may also be loaded as a value; anything else of the shell only as a
    // type.
    allows: (to, isType) =>
      isShared(to) || PLATFORM_ENTRY.test(to) || to === 'src/shell/types.ts' || (isType && to.startsWith('src/shell/')),
  },
  {
    of: /^src\/capabilities\//,
    rule: 'a capability may import only src/shared, src/shell/types.ts and the index.ts of platform modules, never another capability',
    // The kind of import is not looked at, so even a type of another capability is refused.
    allows: (to) => isShared(to) || PLATFORM_ENTRY.test(to) || to === 'src/shell/types.ts',
  },
  {
    of: /^src\/shared\//,
    rule: 'src/shared may import only itself, nothing of Node or of the browser',
    allows: isShared,
  },
  {
    of: /^services\//,
    rule: 'a service may import only itself and src/shared, since it also runs without the program',
    // A service's own files need no mention, since imports within a module never reach this check.
    allows: (to) => isShared(to),
  },
  {
    of: /^ui\//,
    rule: 'ui may import only itself and src/shared',
    // ui is not divided into modules, so it has to name itself.
    allows: (to) => to.startsWith('ui/') || isShared(to),
  },
];

/** One line for each import of the file that crosses a border. */
export function checkImports(path: string, source: string): string[] {
  const border = borders.find(({ of }) => of.test(path));
  if (!border) return [];
  // Helpers called `testing.ts` or `testing-….ts` get the same freedom as tests.
  const isTest = /\.test\.tsx?$|\/testing(?:-[^/]+)?\.ts$/.test(path);
  // For `src/platform/ingress/ipc/index.ts` this is `src/platform/ingress/ipc/`, so `remote`
  // beside it is foreign.
  const ownModule = path.match(MODULE)?.[0];
  const crossesBorder = ({ to, isType }: Import) => {
    if (isTest && (TEST_HELPER.test(to) || isPackage(to))) return false;
    // isBuiltin knows both `fs` and `node:fs`, and the pattern also catches `react-dom`. Only
    // shared code is held to this.
    if (isPackage(to)) return isShared(path) && (isBuiltin(to) || /^react\b/.test(to));
    return !(ownModule && to.startsWith(ownModule)) && !border.allows(to, isType);
  };
  // The connector's pattern also matches test files in its folders, so those are taken out here.
  const isConnector = CONNECTOR.test(path) && !isTest;
  return importsOf(path, source).flatMap((found) => {
    // The border's rule goes first, so an import gives at most one line.
    const rule = crossesBorder(found) ? border.rule : isConnector && leavesConnector(found) ? CONNECTOR_RULE : null;
    return rule ? [`${path} imports ${found.to}: ${rule}`] : [];
  });
}

function leavesConnector({ to, isType }: Import): boolean {
  if (isType) return false;
  // The name must end or go on with a slash: `typebox/schema` passes, `sharp` does not.
  return isPackage(to) ? !isBuiltin(to) && !/^(?:ws|typebox)(?:\/|$)/.test(to) : !CONNECTOR.test(to);
}

function isPackage(to: string): boolean {
  // Works only on resolved paths; a relative one would be taken for a package.
  return !/^(?:src|services|ui|test|scripts)\//.test(to);
}

function importsOf(path: string, source: string): Import[] {
  const { module, errors } = parseSync(path, source);
  // A file that cannot be parsed stops the check, as its imports would otherwise go unseen.
  if (errors[0]) throw new Error(`${path} cannot be read: ${errors[0].message}`);
  // An import without names, such as `import './a.ts'`, runs the file and counts as a value, and
  // so does one that mixes types with values. Re-exports are judged name by name. For dynamic
  // imports the source range includes the quotes, hence the cut at both ends.
  const found = [
    ...module.staticImports.map(({ moduleRequest, entries }) => ({
      to: moduleRequest.value,
      isType: entries.length > 0 && entries.every((entry) => entry.isType),
    })),
    ...module.staticExports.flatMap(({ entries }) =>
      entries.flatMap(({ moduleRequest, isType }) => (moduleRequest ? { to: moduleRequest.value, isType } : [])),
    ),
    ...module.dynamicImports.map(({ moduleRequest }) => ({
      to: source.slice(moduleRequest.start + 1, moduleRequest.end - 1),
      isType: false,
    })),
  ];
  return found.map(({ to, isType }) => ({ to: to.startsWith('.') ? join(dirname(path), to) : to, isType }));
}

if (import.meta.main) {
  // The patterns and the borders are relative to the project's root, so the script must be started
  // there.
  const files = globSync('{src,services,ui}/**/*.{ts,tsx}', { exclude: ['ui/build/**'] });
  const found = files.flatMap((path) => checkImports(path.replaceAll('\\', '/'), readFileSync(path, 'utf8')));
  for (const line of found) console.log(line);
  process.exitCode = found.length > 0 ? 1 : 0;
}
