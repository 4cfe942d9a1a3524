import { existsSync, readFileSync } from 'node:fs';
import type { FileSink } from '../../logging/index.ts';

const BACKUPS = ['', '.1', '.2', '.3']; // newest first

export function readLogs(fileSink: Pick<FileSink, 'filePath'> | null): string {
  if (!fileSink) return '';
  return BACKUPS.map((suffix) => readText(`${fileSink.filePath}${suffix}`)).join('');
}

function readText(path: string): string {
  if (!existsSync(path)) return '';
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return ''; // one unreadable backup must not withhold the others
  }
}
