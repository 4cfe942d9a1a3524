/*
 * Checks that redacting a widened snippet hides as much as redacting its whole line. Sixty lines
 * with private values at both ends are stored, a fake fs_search returns a fixed window of each,
 * and the wrapped tool has to widen it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testRedactor } from '../../capabilities/profile/testing.ts';
import { createTestDisk } from '../../platform/vfs/testing.ts';
import { jsonResult } from './json-result.ts';
import { withWholeSnippets } from './whole-snippets.ts';

test('a search shows no half of a private value, wherever its snippet begins and ends', async () => {
  const pii = testRedactor();
  const redact = (text: string) => pii.redact(text);
  const { disk } = createTestDisk();
  const values = 'Avery Lindgrove; (415) 555-0132; avery.lindgrove@example.com';
  // The dots shift the window by one character per line. The values are 60 characters long: at
  // index 0 the snippet starts 11 characters into the first ones, and at index 59 it ends 4
  // characters into the last.
  const lines = Array.from({ length: 60 }, (_, index) => {
    return `${values}${'.'.repeat(index)} needle ${'.'.repeat(180 + index)}${values}`;
  });
  const file = { path: '/apps/people.csv', content: lines.join('\r\n'), expectedRevision: null };
  const { entry } = disk.write('app:a', { ...file, requestKey: 'file' });
  const found = lines.map((line, index) => {
    const at = line.indexOf('needle');
    return { ...entry, line: index + 1, column: at + 1, snippet: line.slice(at - 50, at + 250) };
  });

  const execute = async () => jsonResult({ matches: found });
  const host = { actions: [], tool: { name: 'fs_search', label: '', description: '', parameters: {}, execute } };
  const { tool } = withWholeSnippets(new Map([['fs_search', host]]), disk, redact).get('fs_search')!;
  const { content } = await tool.execute('call', {}, () => {}, {}, undefined, { abortSignal: undefined });
  const { matches } = JSON.parse((content[0] as { text: string }).text);
  assert.equal(matches.length, lines.length);
  for (const { line, snippet } of matches) {
    assert.ok(snippet.includes('needle') && snippet.length < 400);
    const hidden = redact(lines[line - 1]!);
    // Half a value left in clear text would not occur in the redacted line.
    assert.ok(hidden.includes(redact(snippet)), `${redact(snippet)} is no part of ${hidden}`);
  }
});
