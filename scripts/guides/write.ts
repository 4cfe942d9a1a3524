/** Writes the guides and skills into the program, from their sources in the folder guides. */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { renderGuides } from './render.ts';

export const TARGET = join(import.meta.dirname, '../../src/platform/vfs-content/internal/content.ts');

/** One line of a document on one line of the file, so that a change reads well. */
export function contentModule(): string {
  const files = renderGuides().map(
    ({ path, lines }) =>
      `  {\n    path: ${JSON.stringify(path)},\n    lines: [\n${lines.map((line) => `${JSON.stringify(line)},\n`).join('')}    ],\n  },\n`,
  );
  return `// Written by \`npm run guides\` from the folder guides. Change it there.\nexport const CONTENT: readonly { path: string; lines: readonly string[] }[] = [\n${files.join('')}];\n`;
}

if (import.meta.main) writeFileSync(TARGET, contentModule());
