import { randomUUID } from 'node:crypto';
import type { Result, ToolRequest } from './scripted-turns.ts';

/** Part of a script: asks for tools and gives what it found. */
type Question = Generator<ToolRequest, string, Result>;

export function* revisionOf(path: string): Question {
  return (yield { name: 'fs_stat', args: { path } }).json.entry.revision;
}

export function* installedRevision(appId: string): Question {
  return (yield { name: 'scripts_catalog', args: { appId } }).json.apps[0].revision;
}

export function makeFolder(path: string): ToolRequest {
  return { name: 'fs_mkdir', args: { path, requestKey: randomUUID() } };
}

/** Without a revision the file has to be new. */
export function write(path: string, content: string, expectedRevision: string | null = null): ToolRequest {
  return { name: 'fs_write', args: { path, content, expectedRevision, requestKey: randomUUID() } };
}
