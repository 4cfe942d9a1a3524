import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Feed, parseFeed } from './feeds.ts';

const URL_OF_FEED = 'https://news.example/feeds/all.xml';
const rss = (items: string, channel = '') =>
  `<rss version="2.0"><channel><title>News</title>${channel}${items}</channel></rss>`;
const atom = (content: string) => `<feed xmlns="http://www.w3.org/2005/Atom"><title>News</title>${content}</feed>`;
const json = (rest: object) => JSON.stringify({ version: 'https://jsonfeed.org/version/1.1', title: 'News', ...rest });

const NOTHING = { id: `${URL_OF_FEED}#item-0`, title: '', link: null, summary: '', publishedAt: null };

const items: { what: string; feed: string; item: Partial<Feed['items'][0]> }[] = [
  { what: 'an item with nothing in it', feed: rss('<item/>'), item: NOTHING },
  {
    what: 'markup in CDATA, a relative link and an old date',
    feed: rss(
      '<item><title><![CDATA[<b>Rain</b> &amp; sun]]></title><link> ../a?b=1 </link><pubDate>Fri, 01 Jan 27 10:00:00 +0100</pubDate></item>',
    ),
    item: {
      id: 'https://news.example/a?b=1',
      title: 'Rain & sun',
      link: 'https://news.example/a?b=1',
      publishedAt: '2027-01-01T09:00:00.000Z',
    },
  },
  {
    what: 'escaped markup, scripts and modules',
    feed: `<rss xmlns:c="urn:content" xmlns:dc="urn:dc"><channel><item><guid>7</guid><c:encoded>&lt;p&gt;One&lt;/p&gt;
      &lt;script&gt;alert(1)&lt;/script&gt;&lt;p&gt;two&lt;/p&gt;</c:encoded><dc:date>2027-01-01T10:00:00</dc:date></item></channel></rss>`,
    item: { id: '7', summary: 'One two', publishedAt: '2027-01-01T10:00:00.000Z' },
  },
  {
    what: 'a summary that was cut in the middle of a tag',
    feed: rss('<item><description>Rain &lt;b&gt;and&lt;/b</description></item>'),
    item: { summary: 'Rain and' },
  },
  {
    what: 'an entry with several links',
    feed: atom(
      '<entry><id>urn:1</id><link rel="edit" href="/edit"/><link href="/read"/><updated>2027-01-01T00:00:00Z</updated><content type="xhtml"><div xmlns="urn:x">Long <i>text</i></div></content></entry>',
    ),
    item: {
      id: 'urn:1',
      link: 'https://news.example/read',
      summary: 'Long text',
      publishedAt: '2027-01-01T00:00:00.000Z',
    },
  },
  {
    what: 'paragraphs, lines and cells as words of their own, and a word that is partly bold as one',
    feed: rss(
      '<item><description><![CDATA[<p>First para.</p><p>Sec<b>ond</b><br/>line</p><td>1</td><td>2</td>]]></description></item>',
    ),
    item: { summary: 'First para. Second line 1 2' },
  },
  {
    what: 'what stands behind an empty element of the same name, or behind one with nothing but a picture',
    feed: `<rss xmlns:o="urn:other"><channel><item><o:link href="/self"/><link>/a</link><o:title> </o:title><title>Rain</title>
      <guid/><description>&lt;img src="a.png"&gt;</description><o:encoded>All day</o:encoded></item></channel></rss>`,
    item: { id: 'https://news.example/a', link: 'https://news.example/a', title: 'Rain', summary: 'All day' },
  },
  {
    what: 'texts that are no HTML',
    feed: atom(
      `<entry><title type="text">Vec&lt;T&gt; &amp;amp; more</title><content type="xhtml"><x:div xmlns:x="urn:x">
        <x:p>A &lt;b&gt; is</x:p><x:p>bold</x:p><x:script>alert(1)</x:script></x:div></content></entry>`,
    ),
    item: { title: 'Vec<T> &amp; more', summary: 'A <b> is bold' },
  },
  {
    what: 'links that start from another address',
    feed: `<feed xml:base="https://home.example/blog/"><entry xml:base="2027/"><link/><link href="rain"/></entry></feed>`,
    item: { link: 'https://home.example/blog/2027/rain' },
  },
  {
    what: 'an item of a JSON feed',
    feed: json({
      items: [{ id: 'a', content_text: ' One\n two ', external_url: 'javascript:alert(1)', date_published: 'soon' }],
    }),
    item: { id: 'a', title: '', link: null, summary: 'One\n two', publishedAt: null },
  },
];

for (const { what, feed, item } of items) {
  test(`reads ${what}`, () => {
    const [read] = parseFeed(feed, URL_OF_FEED).items;
    assert.deepEqual(read, { ...read, ...item });
  });
}

test('the home page of a feed is not lost behind the address of the feed itself', () => {
  const self = '<a:link xmlns:a="http://www.w3.org/2005/Atom" href="/feeds/all.xml" rel="self"/>';
  assert.equal(parseFeed(rss('', `${self}<link>/home</link>`), URL_OF_FEED).link, 'https://news.example/home');
});

for (const { what, feed, text } of [
  { what: 'a document type', feed: `<!doctype rss>${rss('')}`, text: 'Feed document declarations are not supported.' },
  { what: 'an unknown entity', feed: rss('<item>&nbsp;</item>'), text: 'The source is not well-formed feed XML.' },
  { what: 'an unbound prefix', feed: rss('<a:item/>'), text: 'The source is not well-formed feed XML.' },
  {
    what: '65 levels',
    feed: '<feed>'.repeat(65) + '</feed>'.repeat(65),
    text: 'The source is not well-formed feed XML.',
  },
  { what: 'an empty answer', feed: '', text: 'The source is not well-formed feed XML.' },
  { what: 'a web page', feed: '<html><body/></html>', text: 'The source is not RSS, Atom or JSON Feed.' },
  { what: 'a feed without a channel', feed: '<rss/>', text: 'The RSS feed has no channel.' },
  { what: 'broken JSON', feed: '{"version": 1,', text: 'The source is not a valid JSON Feed.' },
  { what: 'other JSON', feed: '{"version": 1, "items": []}', text: 'The source is not a supported JSON Feed.' },
  {
    what: 'a version that is no text',
    feed: '{"version": {"toString": 1}}',
    text: 'The source is not a supported JSON Feed.',
  },
  { what: 'an item without an id', feed: json({ items: [{}] }), text: 'A JSON Feed item needs an ID.' },
  { what: 'an item that is none', feed: json({ items: [[]] }), text: 'The feed has an invalid item.' },
]) {
  test(`refuses ${what}`, () =>
    assert.throws(() => parseFeed(feed, URL_OF_FEED), { code: 'unavailable', userMessage: text }));
}

test('says how many items there are, and whether all are here', () => {
  const feed = rss('<item/>'.repeat(30));
  const count = (text: string, limit?: number) => {
    const { items: read, totalItems, complete } = parseFeed(text, URL_OF_FEED, limit);
    return [read.length, totalItems, complete];
  };
  assert.deepEqual(count(feed), [20, 30, false]);
  assert.deepEqual(count(feed, 30), [30, 30, true]);
  assert.deepEqual(count(atom('<link rel="next" href="?page=2"/>')), [0, 0, false]);
  assert.deepEqual(count(json({ items: [], next_url: 'https://a.example' })), [0, 0, false]);
});

for (const { what, title, text } of [
  { what: 'deeply nested markup', title: `${'<b>'.repeat(300_000)}Deep`, text: 'Deep' },
  {
    what: 'endless markup after words',
    title: 'a '.repeat(490) + '<b> '.repeat(240_000),
    text: 'a '.repeat(490).trim(),
  },
]) {
  test(`${what} in a title costs little`, () => {
    const began = process.cpuUsage();
    assert.equal(parseFeed(json({ title, items: [] }), URL_OF_FEED).title, text);
    assert.ok(process.cpuUsage(began).user < 2_000_000);
  });
}
