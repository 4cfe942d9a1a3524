/**
 * Loaded before each test file: what its tests leave open keeps its process alive, which would hold up the run for ever.
 * `--test-force-exit` is no remedy. It ends the process while the runner has yet to read results, and they are lost.
 */
import { after } from 'node:test';

const LIMIT_MS = 60_000; // the file's own hooks may still have to close much

// Not in the runner itself, nor in the threads and processes that tests start.
const isTestFile = process.env.NODE_TEST_CONTEXT && process.argv[1]?.endsWith('.test.ts');
if (isTestFile) after(() => void setTimeout(failOpenFile, LIMIT_MS).unref());

function failOpenFile(): void {
  console.error(`Its tests are over, but still open are: ${process.getActiveResourcesInfo().join(', ')}`);
  process.exit(1);
}
