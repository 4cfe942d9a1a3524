import { Readable } from 'node:stream';
import { spec, type TestEvent } from 'node:test/reporters';

/** Node's own report, without what the program logs while all is well: warnings and errors stay. */
export default async function* report(events: AsyncIterable<TestEvent>): AsyncGenerator<string> {
  yield* Readable.from(events).map(withoutLog).compose(new spec());
}

function withoutLog(event: TestEvent): TestEvent {
  if (event.type !== 'test:stdout') return event;
  const message = event.data.message.replace(/^\{"level":[1-3]0,.*\n/gm, '');
  return { ...event, data: { ...event.data, message } };
}
