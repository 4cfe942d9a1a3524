import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testRedactor } from '../../../capabilities/profile/testing.ts';
import { redactJsonText, restoreJsonText } from './redact-json-text.ts';

const pii = testRedactor({
  'Last Name': 'Title',
  'GitHub URL': 'Bob "Bee" Ray',
  Email: 'avery+jobs@example.com',
  'LinkedIn URL': 'https://a.example/Zoë',
  'Notice Period': '5',
  'Salary Expectation': '12345',
});

const cases: { name: string; text: string; redacted?: string }[] = [
  { name: 'literals and short numbers stay, byte for byte', text: ' {"bought" : false, "revision": 5, "size": 12345}' },
  {
    name: 'a long number becomes its placeholder',
    text: '{"phone":4155550132,"code":95814}',
    redacted: '{"phone":"__PII_PHONE__","code":95814}',
  },
  {
    name: 'other numbers keep every digit',
    text: '{"id":12345678901234567890,"price":1.50,"from":"Avery"}',
    redacted: '{"id":12345678901234567890,"price":1.50,"from":"__PII_FIRST_NAME__"}',
  },
  {
    name: 'a changed text becomes compact',
    text: '  [ {"note": "for\\nAvery"}, null ]',
    redacted: '[{"note":"for\\n__PII_FIRST_NAME__"},null]',
  },
  {
    name: 'names of members are private as well, but for those that the program gives',
    text: '{"Avery":{"title":"x"},"ok":true}',
    redacted: '{"__PII_FIRST_NAME__":{"title":"x"},"ok":true}',
  },
  {
    name: 'a member called "__proto__" stays a member',
    text: '{"__proto__":{"by":"Avery"}}',
    redacted: '{"__proto__":{"by":"__PII_FIRST_NAME__"}}',
  },
  {
    name: 'a plain text',
    text: 'Dear Avery, "false"',
    redacted: 'Dear __PII_FIRST_NAME__, "false"',
  },
  {
    name: 'an address into which a form has written its fields',
    text: '{"url":"https://a.example/a%20b?mail=avery%2Bjobs%40example.com&who=Avery+Title&x=%E9&y=1+1#%23"}',
    redacted: '{"url":"https://a.example/a%20b?mail=__PII_EMAIL__&who=__PII_FULL_NAME__&x=%E9&y=1+1#%23"}',
  },
  {
    name: 'a "+" that stands for itself',
    text: 'https://a.example/?from=avery+jobs@example.com&to=avery+jobs%40example.com',
    redacted: 'https://a.example/?from=__PII_EMAIL__&to=__PII_EMAIL__',
  },
  {
    name: 'an address in a table',
    text: 'https://a.example/a%20b,Avery,x',
    redacted: 'https://a.example/a%20b,__PII_FIRST_NAME__,x',
  },
  { name: 'an address with half a character', text: '?q=Avery+\ud83d', redacted: '?q=__PII_FIRST_NAME__+\ud83d' },
  { name: 'code like an address', text: 'x=Math.avery(1,2)+1', redacted: 'x=Math.__PII_FIRST_NAME__(1,2)+1' },
  {
    name: 'an address in a link for mail',
    text: 'mailto:avery%2Bjobs%40example.com?subject=a%20b',
    redacted: 'mailto:__PII_EMAIL__?subject=a%20b',
  },
  {
    name: 'a value with characters of HTML',
    text: '{"page":"<p alt=\\"&quot;\\">&lt;b&gt;</p><p>&copy; avery&#43;jobs&#x40;example.com, https://a.example/Zo&euml;, &lt;</p>"}',
    redacted: '{"page":"<p alt=\\"&quot;\\">&lt;b&gt;</p><p>&copy; __PII_EMAIL__, __PII_LINKEDIN_URL__, &lt;</p>"}',
  },
  {
    name: 'a value with escapes in half a JSON text',
    text: '[{"n":"\\u00e9\\n"},{"url":"https:\\/\\/a.example\\/Zo\\u00eb","n":"\\u00e9',
    redacted: '[{"n":"\\u00e9\\n"},{"url":"__PII_LINKEDIN_URL__","n":"\\u00e9',
  },
  { name: 'what only begins like JSON', text: '[Avery] {', redacted: '[__PII_FIRST_NAME__] {' },
  {
    name: 'JSON of any depth, with any escapes',
    text: `${'['.repeat(20_000)}"\\\\\\"Avery\\\\"${']'.repeat(20_000)}`,
    redacted: `${'['.repeat(20_000)}"\\\\\\"__PII_FIRST_NAME__\\\\"${']'.repeat(20_000)}`,
  },
];

for (const { name, text, redacted = text } of cases) {
  test(name, () =>
    assert.equal(
      redactJsonText(text, (it) => pii.redact(it)),
      redacted,
    ),
  );
}

test('what the program itself writes into a snapshot stays, also for a user who is called Mixed Link', () => {
  const link = testRedactor({ 'First Name': 'Mixed', 'Last Name': 'Link' });
  const snapshot = (name: string) => `- link "${name}" [expanded=true, ref=e1]
  - checkbox "Ask ${name}" [required, checked=mixed, ref=e2]: ${name}
- ${name} "${name}"`;
  assert.equal(
    redactJsonText(snapshot('Link'), (it) => link.redact(it)),
    snapshot('__PII_LAST_NAME__'),
  );
});

const contents = {
  JSON: '{\n  "by": "Bob \\"Bee\\" Ray",\n  "done": false\n}',
  'a plain text': 'By Bob "Bee" Ray: "false"',
  'a link': '[Mail](https://a.example/Avery%20Title?mail=avery%2Bjobs%40example.com)',
  'a link in Japanese': '応募先：https://a.example/jobs/12（Avery Title、avery+jobs@example.com）。',
  'what only begins like JSON': '[By "Bob "Bee" Ray"]',
};
for (const [name, content] of Object.entries(contents)) {
  test(`a file comes back as it was: ${name}`, () => {
    const shown = redactJsonText(JSON.stringify({ content }), (it) => pii.redact(it));
    assert.doesNotMatch(shown, /Bee|avery/i);
    assert.equal(
      restoreJsonText(JSON.parse(shown).content, (it) => pii.restore(it)),
      content,
    );
  });
}

for (const part of ['&amp;', '&', '\\\\', '\\\\u00e9', '<&#39;']) {
  test(`a long text of ${part} takes one pass`, () => {
    const start = performance.now();
    redactJsonText(part.repeat(200_000), (it) => pii.redact(it));
    assert.ok(performance.now() - start < 10_000); // a moment on a busy machine, minutes if it read the text over and over
  });
}
