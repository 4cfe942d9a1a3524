import assert from 'node:assert/strict';
import { test } from 'node:test';
import { WorkThread } from '../../../platform/thread/index.ts';
import type { webJobs } from './web-thread.ts';

test('the thread reads feeds, and what servers answer', async () => {
  const thread = new WorkThread<typeof webJobs>('public web', new URL('./web-thread.ts', import.meta.url));
  const body = '<rss><channel><title>News</title><item/><item/></channel></rss>';
  const feed = await thread.run('parseFeed', { body, url: 'https://news.example/', limit: 1 });
  assert.deepEqual([feed.title, feed.totalItems, feed.complete], ['News', 2, false]);
  const nobody = { address: '0.0.0.0', family: 6 }; // no connection can begin
  await assert.rejects(thread.run('readHop', { url: 'https://news.example/', address: nobody }), {
    code: 'unavailable',
    userMessage: 'Public data request failed.',
  });
});
