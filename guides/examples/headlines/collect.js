/** Keeps the newest headline of a feed, one record a day. */
export default async function collect(input, { cap }) {
  // Since the limit is 1, the first item is the one that gets stored.
  const feed = await cap.call('web.feed', { url: input.url, limit: 1 });
  const newest = feed.items[0];
  // An empty feed ends the run before anything is written.
  if (!newest) return { saved: false };

  const { localDate } = await cap.call('clock.now');
  const day = { connection: 'database:headlines:days', id: localDate };
  // A second run on one day finds that day's record and passes its revision on, so the write
  // replaces it; with no record it expects revision 0.
  const { record } = await cap.call('database.get', day);
  // Spreading the title cuts it by code points, so the limit of 300 cannot split a surrogate pair.
  const outcome = await cap.call('database.put', {
    ...day,
    expectedRevision: record ? record.revision : 0,
    requestKey: crypto.randomUUID(),
    body: { title: [...newest.title].slice(0, 300).join(''), link: newest.link ?? '' },
  });
  return { saved: outcome.state === 'written' };
}
