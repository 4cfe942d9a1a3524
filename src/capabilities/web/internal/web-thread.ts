import { doJobs } from '../../../platform/thread/index.ts';
import { parseFeed } from './feeds.ts';
import { type Hop, readHop } from './hop.ts';

/** Everything that a server can make costly: an answer in a million pieces, or a feed of nothing but markup. */
export const webJobs = {
  readHop: (hop: Hop, signal: AbortSignal) => readHop(hop, signal),
  parseFeed: ({ body, url, limit }: { body: string; url: string; limit: number | undefined }) =>
    parseFeed(body, url, limit),
};
doJobs(webJobs);
