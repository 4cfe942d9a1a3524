import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ReconnectRequired } from '../../../platform/accounts/index.ts';
import { googleProvider } from './google-provider.ts';
import { getDocument, getMessage, listFiles, listMessages } from './google-reads.ts';

const answer = (body: unknown, status = 200, contentType = 'application/json') => ({
  status,
  contentType,
  body: typeof body === 'string' ? body : JSON.stringify(body),
  bytes: 0,
});
const INVALID = { code: 'unavailable', userMessage: 'Google returned an invalid response' };

test('each read asks for no more than it shows', () => {
  const urls = [
    listMessages.url({}),
    listMessages.url({ query: 'from:ada & after:2027/1/2', limit: 5, pageToken: 'p' }),
    getMessage.url({ messageId: 'm-1' }),
    listFiles.url({}),
    listFiles.url({ query: "name = 'a'" }),
    getDocument.url({ documentId: 'd_1' }),
  ].map((url) => decodeURIComponent(url.replaceAll('+', ' ')));
  assert.deepEqual(urls, [
    'https://gmail.googleapis.com/gmail/v1/users/me/messages?maxResults=20',
    'https://gmail.googleapis.com/gmail/v1/users/me/messages?maxResults=5&q=from:ada & after:' +
      `${new Date(2027, 0, 2).getTime() / 1000}&pageToken=p`,
    'https://gmail.googleapis.com/gmail/v1/users/me/messages/m-1?format=metadata&metadataHeaders=From&metadataHeaders=To&metadataHeaders=Cc&metadataHeaders=Subject&metadataHeaders=Date&metadataHeaders=Reply-To&metadataHeaders=Message-ID&fields=id,threadId,labelIds,snippet,internalDate,payload(headers)',
    'https://www.googleapis.com/drive/v3/files?pageSize=20&q=trashed = false&corpora=user&spaces=drive&fields=nextPageToken,incompleteSearch,files(id,name,mimeType,modifiedTime,webViewLink)',
    "https://www.googleapis.com/drive/v3/files?pageSize=20&q=trashed = false and (name = 'a')&corpora=user&spaces=drive&fields=nextPageToken,incompleteSearch,files(id,name,mimeType,modifiedTime,webViewLink)",
    'https://docs.googleapis.com/v1/documents/d_1?includeTabsContent=true&suggestionsViewMode=PREVIEW_WITHOUT_SUGGESTIONS&prettyPrint=false',
  ]);
});

test('a search for files cannot end the rule that leaves out the trash', () => {
  assert.ok(listFiles.url({ query: "(name = 'a)' or name = 'it\\'s)')" }));
  assert.throws(() => listFiles.url({ query: "name = 'a') or (trashed = true" }), { code: 'invalid_args' });
});

test('what Google leaves out is empty', () => {
  assert.deepEqual(listMessages.result(answer({}), {}), {
    messages: [],
    nextPageToken: null,
    resultSizeEstimate: 0,
    complete: true,
  });
  const message = getMessage.result(answer({ id: 'm', threadId: 't', payload: {} }), { messageId: 'm' });
  assert.deepEqual([message.snippet, message.internalDate, message.headers], ['', null, []]);
  assert.equal(listFiles.result(answer({ incompleteSearch: true }), {}).complete, false);
});

test('a message to very many people is read, and shows that there are more', () => {
  const to = (value: string) => {
    const payload = { headers: [{ name: 'To', value }] };
    return getMessage.result(answer({ id: 'm', threadId: 't', payload }), { messageId: 'm' }).headers[0]?.value;
  };
  const longest = 'x'.repeat(8_192);
  assert.deepEqual([to(longest), to(`${longest}y`)], [longest, `${longest.slice(1)}…`]);
});

const file = { id: 'f', name: 'a', mimeType: 'b' };

for (const { what, read, error } of [
  { what: 'more than was asked for', read: () => listFiles.result(answer({ files: [file, file] }), { limit: 1 }) },
  {
    what: 'a link that is not secure',
    read: () => listFiles.result(answer({ files: [{ ...file, webViewLink: 'http://a.example' }] }), {}),
  },
  {
    what: 'another message',
    read: () => getMessage.result(answer({ id: 'x', threadId: 't', payload: {} }), { messageId: 'm' }),
  },
  { what: 'a page of markup', read: () => listMessages.result(answer('<p>', 200, 'text/html'), {}) },
  { what: 'a list', read: () => listMessages.result(answer([]), {}) },
  {
    what: 'a refusal',
    read: () => listMessages.result(answer('secret', 403), {}),
    error: { code: 'denied', userMessage: 'Google refused this read. Check consent and account access.' },
  },
  {
    what: 'an expired token',
    read: () => listMessages.result(answer({}, 401), {}),
    error: { code: 'unavailable', userMessage: 'Google request failed' },
  },
]) {
  test(`${what} reaches nobody`, () => assert.throws(read, error ?? INVALID));
}

const run = (content: string) => ({ textRun: { content } });
const paragraph = (...texts: string[]) => ({ paragraph: { elements: texts.map(run) } });
const tab = (tabId: string, content: object[], childTabs: object[] = []): object => ({
  tabProperties: { tabId, title: tabId },
  documentTab: { body: { content } },
  childTabs,
});
const read = (...tabs: object[]) =>
  getDocument.result(answer({ documentId: 'd', title: 'T', tabs }), { documentId: 'd' });

test('a document is read in its order, tables and inner tabs in their place', () => {
  const table = {
    table: { tableRows: [{ tableCells: [{ content: [paragraph('b')] }, { content: [paragraph('c')] }] }] },
  };
  const document = read(
    tab(
      '1',
      [paragraph('a', '\n'), table, { sectionBreak: {} }, { tableOfContents: { content: [paragraph('d')] } }],
      [tab('1.1', [])],
    ),
    tab('2', []),
  );
  assert.deepEqual(
    [document.tabs.map(({ id }) => id), document.tabs[0]?.text, document.truncated],
    [['1', '1.1', '2'], 'a\nbcd', false],
  );
});

test('a document is read with its dates, people and files', () => {
  const elements = [
    { dateElement: { dateElementProperties: { displayText: 'Jan 5' } } },
    run(' '),
    { person: { personProperties: { name: 'Bob', email: 'bob@a.example' } } },
    { richLink: { richLinkProperties: { title: ' Budget' } } },
    { horizontalRule: {} },
  ];
  assert.equal(read(tab('1', [{ paragraph: { elements } }])).tabs[0]?.text, 'Jan 5 Bob Budget');
});

test('a document that is too large is cut, and says so', () => {
  const many = Array.from({ length: 64 }, (_, index) => tab(String(index), []));
  assert.deepEqual([read(...many).truncated, read(...many, tab('x', [])).truncated], [false, true]);
  const full = 'x'.repeat(131_072);
  assert.equal(read(tab('1', [paragraph(full)])).truncated, false);
  const halves = read(tab('1', [paragraph(full.slice(1), '😀')]));
  assert.deepEqual([halves.tabs[0]?.text.length, halves.truncated], [131_071, true]);
  let deep = tab('22', []);
  for (let depth = 21; depth >= 0; depth--) deep = tab(String(depth), [], [deep]);
  assert.deepEqual([read(deep).tabs.length, read(deep).truncated], [21, true]);
});

test('two tabs with one name, or a tab without a body, are no document', () => {
  for (const tabs of [
    [tab('1', []), tab('1', [])],
    [tab('a b', [])],
    [{ tabProperties: { tabId: '1', title: '' } }],
    [],
  ]) {
    assert.throws(() => read(...tabs), INVALID);
  }
});

const TOKEN = {
  access_token: 'a.b',
  refresh_token: 'r',
  token_type: 'Bearer',
  expires_in: 3600,
  scope: 'email email x',
};
const { signal } = new AbortController();

function provider(...answers: unknown[]) {
  const sent: { url: string; body?: string }[] = [];
  const http = {
    async request(request: { url: string; body?: string }) {
      sent.push(request);
      const next = answers.shift();
      return next && typeof next === 'object' && 'status' in next ? (next as ReturnType<typeof answer>) : answer(next);
    },
  };
  return { google: googleProvider('id', () => 1_000), http, sent };
}

test('a sign-in needs no secret, and an address that Google has not verified is no name', async () => {
  const { google, http, sent } = provider(TOKEN, { sub: '7', email: 'ada@example.com', email_verified: false });
  const code = { code: 'c', codeVerifier: 'v', redirectUri: 'http://127.0.0.1/' };
  assert.deepEqual(await google.authorization!.exchange(code, signal, http), {
    subject: '7',
    label: 'Google account',
    credentials: { accessToken: 'a.b', refreshToken: 'r', expiresAt: 3_601_000, scopes: ['email', 'x'] },
  });
  assert.equal(
    sent[0]?.body,
    'client_id=id&grant_type=authorization_code&code=c&code_verifier=v&redirect_uri=http%3A%2F%2F127.0.0.1%2F',
  );
});

test('a refresh keeps what the answer leaves out, and tells when the consent is gone', async () => {
  const prior = { accessToken: 'old', refreshToken: 'r', expiresAt: 0, scopes: ['email'] };
  const { access_token, token_type, expires_in } = TOKEN;
  const kept = provider({ access_token, token_type, expires_in });
  assert.deepEqual(await kept.google.refresh(prior, signal, kept.http), {
    ...prior,
    accessToken: 'a.b',
    expiresAt: 3_601_000,
  });
  const gone = provider(answer({ error: 'invalid_grant' }, 400));
  await assert.rejects(async () => gone.google.refresh(prior, signal, gone.http), ReconnectRequired);
  for (const wrong of [{ ...TOKEN, token_type: 'bearer' }, { ...TOKEN, expires_in: 0 }, answer({ error: 'x' }, 400)]) {
    const { google, http } = provider(wrong);
    await assert.rejects(async () => google.refresh(prior, signal, http), {
      userMessage: 'Google sign-in could not finish',
    });
  }
});
