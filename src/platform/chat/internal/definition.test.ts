/*
 * Checks the chat definition against its schema and its instructions against the names they quote.
 * Names in backquotes are sorted by their shape into files, actions and tools, and each must be
 * known.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { appDefinitionSchema, matchesSchema } from '../../../shared/sdk/index.ts';
import { VFS_CONTENT } from '../../vfs-content/index.ts';
import { CHAT_DEFINITION } from './definition.ts';

const [profile] = CHAT_DEFINITION.profiles;
const { instructions, tools } = profile!;

test('is a valid app definition', () => {
  assert.ok(matchesSchema(appDefinitionSchema, CHAT_DEFINITION));
});

test('offers every tool of the chat but those of the profile', () => {
  // Adding or removing a tool has to change this number too.
  assert.equal(tools.length, 85);
  assert.deepEqual(
    tools.filter((name) => name.startsWith('profile_')),
    [],
  );
});

test('the instructions name only tools, actions and files that exist', () => {
  // It has the shape of a tool name but is an argument, so it is left out below.
  const arguments_ = ['expected_revision'];
  const quoted = [...instructions.matchAll(/`([^`]+)`/g)].map((match) => match[1]!);
  const files = quoted.filter((name) => name.endsWith('.md'));
  const actions = quoted.filter((name) => /^[a-z-]+\.[a-z_]+$/.test(name));
  const toolNames = quoted.filter((name) => /^[a-z]+_\w+$/.test(name) && !arguments_.includes(name));
  // Without this, patterns that match nothing would let the next check pass on empty lists.
  assert.ok(files.length > 0 && actions.length > 0 && toolNames.length > 0);

  const known = new Set([...tools, ...CHAT_DEFINITION.actions, ...VFS_CONTENT.map((file) => file.path)]);
  assert.deepEqual(
    [...files, ...actions, ...toolNames].filter((name) => !known.has(name)),
    [],
  );
});

test('the instructions hold no word that the privacy boundary takes for a value of the profile', () => {
  assert.doesNotMatch(instructions, /\b(true|false)\b/i);
});
