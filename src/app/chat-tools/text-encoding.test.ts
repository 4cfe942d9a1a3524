/*
 * Decodes short whole files and checks their text, or that there is none where the encoding cannot
 * be told.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decodedPiece } from './text-encoding.ts';

/**
 * Each character of `bytes` is one byte. An undefined `text` means that `decodedPiece` must return
 * null: in `J\x9frgen` the byte becomes `Ÿ` between two letters, which `WRONG_LETTERS` refuses.
 */
const cases: { name: string; language?: string; bytes: string; text: string | undefined }[] = [
  {
    name: 'signs around words',
    bytes:
      'L\x92\xe9t\xe9, c\x9cur, 5\xb0C, \xa7\xa05, 3m\xb2, \x84bald\x93 \x96 \x8akoda, L\x92HA\x9f, n\xba 5, \xbfQu\xe9? \x80',
    text: 'L’été, cœur, 5°C, §\xa05, 3m², „bald“ – Škoda, L’HAŸ, nº 5, ¿Qué? €',
  },
  { name: 'letters of a Mac', bytes: 'J\x9frgen;M\x9fller;K\x9aln\n', text: undefined },
  { name: 'a letter of a Mac at the end of a word', bytes: 'Jos\x8e\n', text: undefined },
  { name: 'letters of another country', bytes: 'Ma\xb3gorzata;W\xb9sik\n', text: undefined },
  { name: 'Polish', language: 'pl', bytes: 'Ma\xb3gorzata W\xb9sik', text: 'Małgorzata Wąsik' },
  { name: 'Czech', language: 'cs-CZ', bytes: 'Ji\xf8\xed Dvo\xf8\xe1k, Plze\xf2', text: 'Jiří Dvořák, Plzeň' },
  { name: 'Turkish', language: 'tr-TR', bytes: 'Ay\xfee Y\xfdld\xfdz', text: 'Ayşe Yıldız' },
];
for (const { name, language = 'en-US', bytes, text } of cases) {
  test(`a text that is not in UTF-8 is read with the right letters or not at all: ${name}`, () => {
    const place = { offset: 0, isEnd: true, marked: undefined };
    // `latin1` turns each character into the byte of the same number.
    assert.equal(decodedPiece(Buffer.from(bytes, 'latin1'), place, language)?.text, text);
  });
}
