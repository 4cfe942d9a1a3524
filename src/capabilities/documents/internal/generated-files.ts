import { globSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';

/** How the name of each kind's file ends. Before that it holds the user's name, which is why no name is ever listed. */
const ENDINGS = { cover_letter: 'Cover_Letter.pdf', resume: 'Resume.pdf' };

export interface GeneratedFiles {
  jobId: string;
  kinds: string[];
}

/** What was made for the user's job applications: a folder for each job. What cannot be read is left out. */
export async function listGeneratedFiles(root: string): Promise<GeneratedFiles[]> {
  const jobs = await Promise.all(
    (await namesIn(root)).toSorted().map(async (jobId) => {
      const files = await namesIn(join(root, jobId));
      const kinds = Object.entries(ENDINGS).filter(([, ending]) => files.some((name) => name.endsWith(ending)));
      return { jobId, kinds: kinds.map(([kind]) => kind) };
    }),
  );
  return jobs.filter(({ kinds }) => kinds.length > 0);
}

/** What an application may be given: the only file of its kind. Each of several was made for another job. */
export function soleFiles(root: string): { resumePath?: string; coverLetterPath?: string } {
  const soleOf = (ending: string) => {
    const [path, ...others] = globSync(`*/*${ending}`, { cwd: root });
    return path && others.length === 0 ? join(root, path) : undefined;
  };
  const [resumePath, coverLetterPath] = [soleOf(ENDINGS.resume), soleOf(ENDINGS.cover_letter)];
  return { ...(resumePath && { resumePath }), ...(coverLetterPath && { coverLetterPath }) };
}

async function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch(() => []);
}
