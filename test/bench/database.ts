import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** What the three encrypted files cost a start: the first one, and one with 200 MB of data. */
async function benchDatabases(): Promise<void> {
  process.env.LOG_LEVEL ??= 'error'; // read when the files below are loaded
  const { openDatabases } = await import('../../src/app/schema/testing.ts');
  const userData = mkdtempSync(join(tmpdir(), 'zivra-bench-'));
  try {
    const time = () => {
      const start = performance.now();
      using _files = openDatabases(userData);
      return performance.now() - start;
    };
    console.log(`make and migrate the databases: ${time().toFixed(1)} ms (limit 150)`);
    const empty = time();
    {
      using files = openDatabases(userData);
      const insert = files.apps.get().prepare("INSERT INTO app_record_receipts VALUES ('a', 'put', 'c', ?, '', ?)");
      for (let key = 0; key < 2_000; key++) insert.run(key, 'x'.repeat(100_000));
    }
    console.log(`open them with 200 MB of data: ${time().toFixed(1)} ms (limit 30), empty ${empty.toFixed(1)} ms`);
  } finally {
    rmSync(userData, { recursive: true });
  }
}

if (import.meta.main) await benchDatabases();
