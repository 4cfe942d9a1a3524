/*
 * Checks the guides that the program puts on its virtual disk against the code they describe. Most
 * tests search the text with patterns for links, names, file paths or code blocks, and look up
 * each match in the contracts, in the connectors or on the real disk. They share the map of files
 * and the list of Markdown documents made at the top. The texts come from the generated module, so
 * after a change to a source the guides have to be written again before these results mean
 * anything.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { join, posix } from 'node:path';
import test from 'node:test';
import { parseSync } from 'vite';
import { ACCESS_REGISTRATION } from '../../src/app/access-registration.ts';
import { MOBILE_APP_ENTRIES } from '../../src/platform/ingress/remote/internal/phone-entries/apps.ts';
import { VFS_CONTENT } from '../../src/platform/vfs-content/index.ts';
import { appDefinitionSchema, capContracts, matchesSchema, websiteRecipeSchema } from '../../src/shared/sdk/index.ts';
import { contentModule, TARGET } from './write.ts';

/**
 * Keyed by path on the virtual disk, so that a link can be looked up once it is resolved.
 */
const files = new Map(VFS_CONTENT.map(({ path, content }) => [path, content]));
const documents = [...files].filter(([path]) => path.endsWith('.md'));

test('the program holds the guides as their sources and the contracts give them', () => {
  // Renders the guides afresh and compares them with the stored module, so a changed contract
  // fails here too until the command is run.
  assert.equal(readFileSync(TARGET, 'utf8'), contentModule(), 'run `npm run guides`');
});

test('each file has CR LF line ends and fits in one write', () => {
  // A guide added or removed has to be counted here as well.
  assert.equal(files.size, 22);
  for (const [path, content] of files) {
    // The whole text must consist of finished lines: a lone LF or a last line without an end
    // fails.
    assert.match(content, /^(?:[^\r\n]*\r\n)+$/, path);
    // Counts bytes, since a character outside ASCII takes more than one.
    assert.ok(Buffer.byteLength(content) <= 65_536, path);
  }
});

test('every link leads to a document and a heading in it', () => {
  for (const [path, content] of documents) {
    // A link with only an anchor stays in its own document. Others are resolved from the
    // document's folder, so `sdk.md` in `/references/developers/README.md` is
    // `/references/developers/sdk.md`. A web address in this form fails, as it is no file of the
    // map.
    for (const [, target = '', anchor] of content.matchAll(/\]\(([^)#]*)(?:#([^)]+))?\)/g)) {
      const found = files.get(target ? posix.join(posix.dirname(path), target) : path);
      assert.ok(found, `${path} links ${target}`);
      if (anchor) assert.ok(anchorsOf(found).includes(anchor), `${path} links ${target}#${anchor}`);
    }
  }
});

test('entries, actions and tools that a guide names exist', () => {
  const entries = Object.keys(capContracts);
  const actions = ACCESS_REGISTRATION.connectors.flatMap((it) => it.actions.map(({ id }) => id));
  const known = new Set([...entries, ...actions, 'weather.now', 'weather.read', 'notes.read']); // the last are examples
  // Only names whose first part is a known family are judged: `weather.later` would fail, while a
  // file name such as `manifest.json` is passed over unless its first part is a family.
  const families = new Set([...known].map((name) => name.split('.')[0]));
  // Tools are named like entries with an underscore for the dot: `weather.now` gives
  // `weather_now`.
  const tools = new Set(['apps_open_preview', ...[...known].map((name) => name.replace('.', '_'))]);
  for (const [path, content] of documents) {
    for (const [, name = ''] of content.matchAll(/[`'"]([a-z-]+\.[a-zA-Z]+)[`'"]/g)) {
      if (families.has(name.split('.')[0])) assert.ok(known.has(name), `${path} names ${name}`);
    }
    for (const [, name = ''] of content.matchAll(/`([a-z]+_[a-zA-Z_]+)`/g)) {
      if (families.has(name.split('_')[0])) assert.ok(tools.has(name), `${path} names ${name}`);
    }
  }
});

test('files of the program that a guide names exist', () => {
  for (const [path, content] of documents) {
    for (const [, file = ''] of content.matchAll(/`((?:src|ui)\/[^`]+)`/g)) {
      const isExample = file.includes('weather');
      assert.ok(isExample || existsSync(join(import.meta.dirname, '../..', file)), `${path} names ${file}`);
    }
  }
});

test('a view on a phone reaches the families of entries that the guide lists', () => {
  const guide = files.get('/references/developers/sdk.md')!;
  // Reads the guide's sentence up to its semicolon, so rewording its beginning leaves the list
  // empty and fails the comparison.
  const [list = ''] = /(?<=A view on a phone reaches only )[^;]+/.exec(guide) ?? [];
  const listed = Array.from(list.matchAll(/`(\w+)\.\*`/g), ([, family]) => family);
  const isListed = (name: string) => listed.includes(name.split('.')[0]);
  // The families are spread out into their entries first, so one too many in the guide fails just
  // as one too few does.
  assert.deepEqual(Object.keys(capContracts).filter(isListed).sort(), MOBILE_APP_ENTRIES.cap.toSorted());
});

test('the code in the guides can be parsed', () => {
  for (const [path, content] of documents) {
    for (const [, language = '', code = ''] of content.matchAll(/^```(js|ts|json)\r\n([\s\S]*?)^```/gm)) {
      // A JSON piece that starts with a quote is a few properties without their braces, so they
      // are put around it.
      if (language === 'json') assert.doesNotThrow(() => JSON.parse(code.startsWith('"') ? `{${code}}` : code), path);
      else assert.ok(parses(code, language), `${path}:\n${code}`);
    }
  }
});

test('the example app and the example recipe match their schemas', () => {
  const manifest = readFileSync(new URL('../../guides/examples/headlines/manifest.json', import.meta.url), 'utf8');
  assert.ok(matchesSchema(appDefinitionSchema, JSON.parse(manifest)));
  const recipe = files
    .get('/references/developers/website-commands.md')
    ?.match(/const recipe = (\{[\s\S]*?\r\n\});/)?.[1];
  // The recipe is written as a JavaScript literal, which JSON.parse might refuse, so it is
  // evaluated.
  assert.ok(matchesSchema(websiteRecipeSchema, new Function(`return ${recipe}`)()));
});

test('a skill begins with the name of its folder and a description', () => {
  const skills = documents.filter(([path]) => path.endsWith('/SKILL.md'));
  assert.equal(skills.length, 2);
  for (const [path, content] of skills) {
    const name = posix.basename(posix.dirname(path));
    // The pattern allows exactly these two fields in this order, then an empty line and a heading.
    assert.match(content, new RegExp(`^---\r\nname: ${name}\r\ndescription: [^\r\n]+\r\n---\r\n\r\n# `));
  }
});

/** As the usual Markdown readers make them of the headings. */
function anchorsOf(content: string): string[] {
  // `Read & write` becomes `read--write`: the sign is dropped, and the two spaces around it each
  // turn into a hyphen.
  return [...content.matchAll(/^#+ (.+)\r$/gm)].map(([, heading = '']) =>
    heading
      .toLowerCase()
      .replace(/[^\w\- ]/g, '')
      .replaceAll(' ', '-'),
  );
}

/** Some pieces are modules, the others stand inside an asynchronous function. */
function parses(code: string, language: string): boolean {
  // A `return` is only valid in the function and an `import` statement only in the module, so
  // passing one of the two is enough.
  return [code, `async () => {${code}}`].some((it) => parseSync(`piece.${language}`, it).errors.length === 0);
}
