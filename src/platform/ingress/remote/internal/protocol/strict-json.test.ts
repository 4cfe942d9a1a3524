/*
 * Holds the parser to three things: what it accepts equals what `JSON.parse` gives, what it
 * refuses carries the expected code, and input near the size limit finishes quickly. The refusals
 * sit in a table from code to texts, which becomes one test for each code, and `refuses` does the
 * comparing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProtocolErrorCode } from './protocol-error.ts';
import { MAX_PLAINTEXT_BYTES, parseStrictJson } from './strict-json.ts';

/**
 * `nested(2)` is "[[]]", so the number is the depth of the innermost list: 16 is the last that
 * passes, 17 the first that is refused.
 */
const nested = (depth: number) => '['.repeat(depth) + ']'.repeat(depth);

test('what is good JSON for both ends is read as the usual parser reads it', () => {
  const texts = [
    ' \t\r\n{ "a" : [ 1 , { } , [ ] ] , "b" : { "a" : null } } \n',
    '  true  ',
    '"é \\" \\\\ \\/ \\b\\f\\n\\r\\t \\u0000 \\u00E9 \\uD83D\\ude00 😀"',
    '[0,-1,9007199254740991,-9007199254740991]',
    nested(16),
    '{"constructor":1,"toString":{},"":2}',
  ];
  for (const text of texts) assert.deepEqual(parseStrictJson(Buffer.from(text)), JSON.parse(text), text);
});

test('"__proto__" is a name like any other', () => {
  const value = parseStrictJson(Buffer.from('{"__proto__":{"type":"a"}}')) as object;
  assert.deepEqual(Object.entries(value), [['__proto__', { type: 'a' }]]);
  // Setting `__proto__` by plain assignment would have swapped the prototype and left no entry.
  assert.equal(Object.getPrototypeOf(value), Object.prototype);
});

// Where a text has several faults, the first one that a reader meets counts.
const refusals: Record<string, string[]> = {
  invalid_json: [
    ...['', ' ', 'nul', 'truex', '+1', '.5', "'a'", 'NaN', '1 2', '\uFEFF{}', '\u00a01', '1//'],
    ...['{"a":1,}', '{,}', '{a:1}', '{"a"}', '{"a" 1}', '{"a":}', '{"a":1', '{"a":1]', '{1:1}'],
    ...['[1,]', '[,1]', '[1 2]', '[1', '[', '[truefalse]', '"abc', '"', '[1}'],
  ],
  invalid_string: [
    ...['"\t"', '"\n', '"\u0000"', '"\\x41"', '"\\', '"\\u12"', '"\\u12', '"\\u00g0"', '"\\U0041"'],
    ...['"\\ud800"', '"\\udc00"', '"\\ud800x"', '"\\ud800\\n"', '"\\ud800\\ud800"', '"\\ude00\\ud83d"', '"\\uD83D'],
    '"\\ud83d\\Ude00"',
  ],
  invalid_number: ['1.0', '1e3', '01', '-0', '-', '--1', '1-', '9007199254740992', '-9007199254740993', '[00', '1.x'],
  duplicate_key: ['{"a":1,"a":2}', '{"a":1,"\\u0061":2}', '{"a":1,"a"', '{"__proto__":1,"__proto__":2}'],
  too_deep: [nested(17), '['.repeat(17), '{"a":'.repeat(17), `${'['.repeat(16)}1,{`],
};
for (const [code, texts] of Object.entries(refusals)) {
  test(`${code}`, () => {
    for (const text of texts) refuses(Buffer.from(text), code as ProtocolErrorCode);
  });
}

test('the size counts first, then the UTF-8, then the rest', () => {
  // The quotes take two bytes, so 65,517 letters fill the limit exactly and one space more exceeds
  // it.
  const fits = Buffer.from(`"${'a'.repeat(MAX_PLAINTEXT_BYTES - 2)}"`);
  assert.equal(fits.length, 65_519);
  assert.equal((parseStrictJson(fits) as string).length, 65_517);
  refuses(Buffer.concat([fits, Buffer.from(' ')]), 'too_large');
  // Bytes of 0xff are not UTF-8 either, so `too_large` shows that the size is looked at before
  // anything is decoded.
  refuses(Buffer.alloc(5, 0xff), 'too_large', 4);
  const malformed = { overlong: [0xc0, 0xaf], 'half a character': [0xed, 0xa0, 0x80], 'cut off': [0xe2, 0x82] };
  // 0x78 is "x", which would be `invalid_json`; the other code shows that the whole text is
  // decoded before it is parsed.
  for (const bytes of Object.values(malformed)) refuses(Buffer.from([0x78, ...bytes]), 'invalid_utf8');
});

test('no message that a peer can send holds up the process', () => {
  // Repeats `part` as often as it fits whole. The parts are ASCII, so the length in characters is
  // also the size in bytes and stays within the limit.
  const fill = (start: string, part: string, end: string) =>
    start + part.repeat(Math.floor((MAX_PLAINTEXT_BYTES - start.length - end.length) / part.length)) + end;
  const texts = [
    fill('['.repeat(15), '[],', `0${']'.repeat(15)}`),
    fill('[', '{"":0},', '0]'),
    fill('[', '1,', '1]'),
    fill('"', '\\ud83d\\ude00', '"'),
    fill('"', '\\n', '"'),
    fill('', '9', ''),
    fill('', ' ', '1'),
    fill('', '[1,{"a":', ''),
    `{${Array.from({ length: 6_000 }, (_, index) => `"${index}":0`).join()}}`,
  ];
  for (const text of texts) {
    const times = Array.from({ length: 5 }, () => {
      const start = process.threadCpuUsage(); // others may use the machine
      try {
        // Some texts are refused, such as the long row of nines, which is no safe integer. The
        // time until the error counts just the same.
        parseStrictJson(Buffer.from(text));
      } catch {}
      return process.threadCpuUsage(start).user / 1_000;
    });
    assert.ok(Math.min(...times) < 100, `${text.slice(0, 20)} took ${Math.min(...times)} ms`);
  }
});

function refuses(bytes: Uint8Array, code: ProtocolErrorCode, maxBytes?: number): void {
  const label = Buffer.from(bytes).toString().slice(0, 40);
  assert.throws(() => parseStrictJson(bytes, maxBytes), { name: 'ProtocolError', code, message: code }, label);
}
