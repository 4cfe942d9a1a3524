/*
 * Checks where `matchesSchema` has to be stricter or more exact than a plain look at the value:
 * lengths in visible characters, names that objects inherit, refinements and speed. Most tests
 * build small schemas and compare verdicts on values that pass and values that fail. The last one
 * takes a real contract from the table and measures the check after its first, compiling call.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import Type, { type TSchema } from 'typebox';
import { matchesSchema, textLength } from './matches-schema.ts';
import { capContracts } from './table.ts';

/**
 * Three emoji held together by two joiners: 8 UTF-16 units, but one character to a reader.
 */
const family = '👨‍👩‍👧';

const lengths = [
  {
    name: 'a joined emoji is one character',
    schema: Type.String({ maxLength: 1 }),
    good: family,
    bad: family.repeat(2),
  },
  { name: 'so is a letter with its accent', schema: Type.String({ minLength: 2 }), good: 'e\u0301x', bad: 'e\u0301' },
  { name: 'and a flag', schema: Type.String({ minLength: 1, maxLength: 2 }), good: '🇩🇪🇫🇷', bad: '🇩🇪🇫🇷🇮🇹' },
];
for (const { name, schema, good, bad } of lengths) {
  test(name, () => {
    // The array puts the bounded text one level down, so the length must also be counted right
    // inside a larger schema.
    assert.ok(matchesSchema(Type.Array(schema), [good]));
    assert.ok(!matchesSchema(Type.Array(schema), [bad]));
  });
}

// The letter, the family and the NUL count one each, although `length` would give 10.
test('a text has a length in characters', () => assert.equal(textLength(`a${family}\0`), 3));

// The map of properties here looks like a string schema with a `maxLength`. Code that searched
// schemas for bounds by key alone would take it for one.
test('fields that are named like a bound stay fields', () => {
  const schema = Type.Object({ type: Type.Literal('string'), maxLength: Type.Integer() });
  assert.ok(matchesSchema(schema, { type: 'string', maxLength: 5 }));
  assert.ok(!matchesSchema(schema, { type: 'string', maxLength: 'long' }));
});

test('a field is present only where the value itself has it', () => {
  for (const name of ['toString', 'valueOf', 'hasOwnProperty', 'constructor', '__proto__']) {
    const absent = {};
    // `JSON.parse` makes even `__proto__` a field of the object's own, which an object literal
    // with that key would not.
    const present = JSON.parse(`{"${name}":"x"}`);
    const optional = Type.Object({ [name]: Type.Optional(Type.String()) }, { additionalProperties: false });
    const verdicts = (schema: TSchema, values: object[]) => values.map((value) => matchesSchema(schema, value));
    // An absent optional field passes, a present one passes, and an unlisted one is refused
    // because the object is closed.
    assert.deepEqual(verdicts(Type.Array(optional), [[absent], [present], [{ other: 1 }]]), [true, true, false], name);
    // Here the name stands only in `required`, not among the properties. An inherited `toString`
    // must not satisfy it.
    assert.deepEqual(verdicts(Type.Object({}, { required: [name] }), [absent, present]), [false, true], name);
  }
});

test('a refinement holds beside the length', () => {
  // Of the values below, `abc` fits the length but is odd, and `abcdef` is even but too long, so
  // each rule fails once by itself.
  const even = Type.Refine(Type.String({ maxLength: 4 }), (text) => text.length % 2 === 0);
  assert.deepEqual(
    ['ab', 'abc', 'abcdef'].map((text) => matchesSchema(even, text)),
    [true, false, false],
  );
});

test('a compiled check of typical arguments takes under 20 µs', () => {
  const { args } = capContracts['database.put'];
  const value = {
    connection: 'database:notes:entries',
    id: 'entry-1',
    expectedRevision: 3,
    requestKey: '0f8fad5b-d9cb-469f-a165-70867728950e',
    body: { title: 'Groceries', text: 'Milk, bread and apples', done: false, position: 4, archivedAt: null },
  };
  // The best of many short rounds, so that other work on the machine does not count.
  const rounds = Array.from({ length: 200 }, () => {
    const start = performance.now();
    for (let call = 0; call < 50; call++) matchesSchema(args, value);
    // Milliseconds for 50 calls become microseconds for one: a round of 1 ms gives 20 µs. Only the
    // first round contains the compiling, and the minimum drops it.
    return ((performance.now() - start) * 1_000) / 50;
  });
  assert.ok(Math.min(...rounds) < 20, `${Math.min(...rounds)} µs`);
});
