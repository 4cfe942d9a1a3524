import { relative } from 'node:path';
import type { TestEvent } from 'node:test/reporters';
import { inspect } from 'node:util';

/** A dot for each test; then what failed, with all that its file printed; then the counts. */
export default async function* report(events: AsyncIterable<TestEvent>): AsyncGenerator<string> {
  const printed = new Map<string | undefined, string>();
  const failures: string[] = [];
  const failedFiles = new Set<string | undefined>();
  const unended = new Set<string | undefined>();
  const counts: string[] = [];
  let passed = 0;
  for await (const event of events) {
    const file = testFile(event.data);
    switch (event.type) {
      case 'test:pass':
        if (event.data.details.type !== 'suite') yield ++passed % 100 === 0 ? '.\n' : '.';
        break;
      case 'test:fail': {
        const { name, line, details } = event.data;
        // A suite or a file that failed only because of a test in it adds nothing.
        if ('failureType' in details.error && details.error.failureType === 'subtestsFailed') break;
        const title = `✖ ${name} (${relative('', event.data.file ?? '')}:${line})`;
        yield `\n${title}\n`;
        failedFiles.add(file);
        failures.push(`${title}\n${inspect(details.error.cause ?? details.error)}`);
        break;
      }
      case 'test:stdout':
      case 'test:stderr':
        printed.set(file, (printed.get(file) ?? '') + event.data.message);
        break;
      case 'test:enqueue':
        unended.add(file);
        break;
      case 'test:summary':
        unended.delete(file); // the last that the process of a file reports
        break;
      case 'test:diagnostic':
        if (!event.data.file) counts.push(`# ${event.data.message}`); // the runner's own closing lines
    }
  }
  // To the runner, a process that ends without an error has run all of its tests.
  for (const file of unended.difference(failedFiles)) {
    failedFiles.add(file);
    failures.push(`✖ ${relative('', file ?? '')} ended before its tests did`);
    process.exitCode = 1;
  }
  const output = [...failedFiles].flatMap((file) => printed.get(file) ?? []);
  yield `\n\n${[...output, ...failures, counts.join('\n')].join('\n\n')}\n`;
}

/** The file whose process has reported the event. `file` may be a helper's; Node's types lack the other. */
function testFile(data: object | undefined): string | undefined {
  const { file, entryFile = file }: { file?: string; entryFile?: string } = data ?? {};
  return entryFile;
}
