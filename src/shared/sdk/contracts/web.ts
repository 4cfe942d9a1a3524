/*
 * Describes two read entries that take a web address: one answers with the status and body, the
 * other with the items of a feed.
 */
import Type from 'typebox';
import { read } from '../contract.ts';
import { closed, integer, orNull, PageLimit, text } from '../schemas.ts';

/**
 * Bounds the addresses in arguments and answers alike; an empty one is refused, so a missing link
 * has to be null.
 */
const UrlText = text(1, 4_096);

/**
 * `body` is bounded in characters as a reader sees them, `bytes` as a plain number. `totalItems`
 * has no upper bound and may exceed the 100 items that an answer can hold.
 */
export const webContracts = {
  'web.fetch': read(
    closed({ url: UrlText }),
    closed({
      url: UrlText,
      status: integer(100, 599),
      contentType: Type.String(),
      body: text(0, 1_048_576),
      bytes: integer(0, 1_048_576),
    }),
  ),
  'web.feed': read(
    closed({ url: UrlText, limit: Type.Optional(PageLimit) }),
    closed({
      url: UrlText,
      title: text(0, 1_000),
      link: orNull(UrlText),
      items: Type.Array(
        closed({
          id: text(0, 4_096),
          title: text(0, 1_000),
          link: orNull(UrlText),
          summary: text(0, 4_000),
          publishedAt: orNull(Type.String()),
        }),
        { maxItems: 100 },
      ),
      totalItems: Type.Integer({ minimum: 0 }),
      complete: Type.Boolean(),
    }),
  ),
};
