import { relative } from 'node:path';
import type { TestEvent } from 'node:test/reporters';
import { inspect } from 'node:util';

/** A dot for each test; then what failed, with all that its file printed; then the counts. */
export default async function* report(events: AsyncIterable<TestEvent>): AsyncGenerator<string> {
  const printed = new Map<string | undefined, string>();
  const failures: string[] = [];
  const failedFiles = new Set<string | undefined>();
  const counts: string[] = [];
  let passed = 0;
  for await (const event of events) {
    switch (event.type) {
      case 'test:pass':
        if (event.data.details.type !== 'suite') yield ++passed % 100 === 0 ? '.\n' : '.';
        break;
      case 'test:fail': {
        const { name, file, line, details } = event.data;
        // A suite or a file that failed only because of a test in it adds nothing.
        if ('failureType' in details.error && details.error.failureType === 'subtestsFailed') break;
        const title = `✖ ${name} (${relative('', file ?? '')}:${line})`;
        yield `\n${title}\n`;
        failedFiles.add(file);
        failures.push(`${title}\n${inspect(details.error.cause ?? details.error)}`);
        break;
      }
      case 'test:stdout':
      case 'test:stderr':
        printed.set(event.data.file, (printed.get(event.data.file) ?? '') + event.data.message);
        break;
      case 'test:diagnostic':
        if (!event.data.file) counts.push(`# ${event.data.message}`); // the runner's own closing lines
    }
  }
  const output = [...failedFiles].flatMap((file) => printed.get(file) ?? []);
  yield `\n\n${[...output, ...failures, counts.join('\n')].join('\n\n')}\n`;
}
