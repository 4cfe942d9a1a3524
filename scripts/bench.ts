/** `npm run bench`: runs every file of test/bench, one after another so that none disturbs the next. */
import { globSync } from 'node:fs';
import { packagedNode, run } from './set-up.mjs';

const [name = '*'] = process.argv.slice(2);
for (const file of globSync(`test/bench/${name}.ts`).sort()) {
  console.log(`\n${file}`);
  const { code } = await run(packagedNode, [file]);
  if (code !== 0) process.exitCode = 1;
}
