import { createReadStream, openSync } from 'node:fs';
import type { FileSink } from '../../logging/index.ts';

const BACKUPS = ['', '.1', '.2', '.3']; // newest first

/** Up to 20 MiB, so main reads it in pieces and goes on serving in between. */
export async function readLogs(fileSink: Pick<FileSink, 'filePath'> | null): Promise<string> {
  if (!fileSink) return '';
  // All opened before the first is read: the log may rotate meanwhile, which renames the files.
  const files = BACKUPS.map((suffix) => openFile(`${fileSink.filePath}${suffix}`));
  let text = '';
  for (const file of files) if (file !== null) text += await readText(file);
  return text;
}

function openFile(path: string): number | null {
  try {
    return openSync(path, 'r');
  } catch {
    return null; // one missing or unreadable file must not withhold the others
  }
}

async function readText(file: number): Promise<string> {
  let text = '';
  try {
    for await (const piece of createReadStream('', { fd: file, encoding: 'utf8' })) text += piece;
    return text;
  } catch {
    return '';
  }
}
