/** `npm run look -- picture.png`: takes a picture of the window of a program started by `npm run dev` or `demo`. */
import { globSync } from 'node:fs';
import { Remote } from './remote.ts';

const [file = 'picture.png'] = process.argv.slice(2);
for (const socket of globSync('node_modules/.cache/zivra/*.sock')) {
  const remote = await Remote.connect(socket).catch(() => null); // left behind by a program that was killed
  if (!remote) continue;
  await (await remote.window()).picture(file);
  for (const { title, url } of await remote.views()) console.log(`${title}  ${url}`);
  console.log(`The picture is in ${file}.`);
  process.exit();
}
console.error('No running program found. Start one with: npm run dev');
process.exit(1);
