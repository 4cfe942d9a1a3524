/*
 * Sets the shapes of read-only calls to Gmail, Drive and Docs. The two list calls share one query
 * and give ids, which `gmail.getMessage` and `docs.getDocument` take to fetch a single item. To
 * page on, a caller passes `nextPageToken` back as `pageToken` until it is null.
 */
import Type from 'typebox';
import { read } from '../contract.ts';
import { closed, integer, OptionalConnection, orNull, PageLimit, text } from '../schemas.ts';

/**
 * Message, thread, label, file and document ids all pass through this pattern. Tab ids have their
 * own, which also allows a dot, as in `t.0`.
 */
const GoogleId = text(1, 256, '^[A-Za-z0-9_-]+$');
const PageToken = text(1, 4_096);

const GoogleQuery = closed({
  connection: OptionalConnection,
  query: Type.Optional(text(0, 4_096, '^[^\\0]+$')),
  limit: Type.Optional(PageLimit),
  pageToken: Type.Optional(PageToken),
});

/**
 * `internalDate` is a string of digits, so convert it before doing arithmetic or comparing it with
 * a number. A document's text is capped per tab, at 131,072 for each of up to 64 tabs.
 */
export const googleContracts = {
  'gmail.listMessages': read(
    GoogleQuery,
    closed({
      messages: Type.Array(closed({ id: GoogleId, threadId: GoogleId }), { maxItems: 100 }),
      nextPageToken: orNull(PageToken),
      resultSizeEstimate: integer(0),
      complete: Type.Boolean(),
    }),
  ),
  'gmail.getMessage': read(
    closed({ connection: OptionalConnection, messageId: GoogleId }),
    closed({
      id: GoogleId,
      threadId: GoogleId,
      labelIds: Type.Array(GoogleId, { maxItems: 100 }),
      snippet: text(0, 4_000),
      internalDate: orNull(Type.String({ pattern: '^[0-9]{1,20}$' })), // epoch milliseconds as the service writes them
      headers: Type.Array(closed({ name: text(0, 256), value: text(0, 8_192) }), { maxItems: 200 }),
    }),
  ),
  'drive.listFiles': read(
    GoogleQuery,
    closed({
      files: Type.Array(
        closed({
          id: GoogleId,
          name: text(0, 4_096),
          mimeType: text(0, 256),
          modifiedTime: orNull(text(0, 64)),
          webViewLink: orNull(text(0, 4_096)),
        }),
        { maxItems: 100 },
      ),
      nextPageToken: orNull(PageToken),
      complete: Type.Boolean(),
    }),
  ),
  'docs.getDocument': read(
    closed({ connection: OptionalConnection, documentId: GoogleId }),
    closed({
      id: GoogleId,
      title: text(0, 4_096),
      tabs: Type.Array(
        closed({ id: text(1, 256, '^[A-Za-z0-9_.-]+$'), title: text(0, 4_096), text: text(0, 131_072) }),
        { maxItems: 64 },
      ),
      truncated: Type.Boolean(),
    }),
  ),
};
