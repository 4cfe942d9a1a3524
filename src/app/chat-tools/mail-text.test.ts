/*
 * Checks that `plainMail` turns the texts of a mail into readable UTF-8, adapts the head to match
 * and leaves a picture alone. Each case pairs a mail as it is sent with the expected result, and
 * all cases run through the same three assertions.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isMail, plainMail } from './mail-text.ts';

/**
 * Breaks the text after each full 76 characters, as mails do, so the decoding has to cope with
 * line ends inside the base64.
 */
const base64 = (text: string | Buffer) => Buffer.from(text).toString('base64').replace(/.{76}/g, '$&\r\n');
const letter = 'Sehr geehrter Herr Müller,\n\nIhr Termin ist am 3. Februar, Große Bleichen 12 in Köln.';
/**
 * Not valid UTF-8 and with zero bytes in it, so this must not pass for text.
 */
const picture = base64(Buffer.from([0x89, 0x50, 0x4e, 0x47, 0, 1, 2, 0xff]));
const head = (type: string, encoding: string) =>
  `Content-Type: ${type}\r\nContent-Transfer-Encoding: ${encoding}\r\n\r\n`;
const utf8 = head('text/plain; charset=UTF-8', '8bit');

/**
 * In the quoted-printable case `=` at the end of a line joins it to the next, `=FC` is ü in
 * ISO-8859-1 and `=3D` is an equals sign, which gives `Herr Müller = Sie`.
 */
const cases: { name: string; mail: string; plain: string }[] = [
  {
    name: 'base64',
    mail: `${head('text/plain; charset="utf-8"', 'base64')}${base64(letter)}\r\n`,
    plain: `${head('text/plain; charset="UTF-8"', '8bit')}${letter}\n`,
  },
  {
    name: 'quoted-printable in an older encoding',
    mail: `${head('text/plain;\r\n charset=iso-8859-1', 'Quoted-Printable')}Herr M=\r\n=FCller =3D Sie`,
    plain: `${head('text/plain;\r\n charset=UTF-8', '8bit')}Herr Müller = Sie`,
  },
  {
    name: 'UTF-16 under another name',
    mail: `${head('text/plain; charset=us-ascii', 'base64')}${base64(Buffer.from('Ada Lovelace', 'utf16le'))}`,
    plain: `${head('text/plain; charset=UTF-8', '8bit')}Ada Lovelace\n`,
  },
  {
    name: 'names in the head',
    mail: `To: =?UTF-8?B?${base64('Jürgen')}?=\r\n =?iso-8859-1?q?_M=FCller?= <a@example.com>\r\n${utf8}Hi`,
    plain: `To: Jürgen Müller <a@example.com>\r\n${utf8}Hi`,
  },
  {
    name: 'several parts, a mail among them, and a picture',
    mail: `${head('multipart/mixed; boundary="a+b"', '7bit')}--a+b\r\n${head('text/plain; charset=UTF-8', 'base64')}${base64(letter)}\r\n--a+b\r\nContent-Type: message/rfc822\r\n\r\n${head('text/plain; charset=UTF-8', 'base64')}${base64('Köln')}\r\n--a+b\r\n${head('image/png', 'base64')}${picture}\r\n--a+b--\r\n`,
    plain: `${head('multipart/mixed; boundary="a+b"', '7bit')}--a+b\r\n${utf8}${letter}\n--a+b\r\nContent-Type: message/rfc822\r\n\r\n${utf8}Köln\n--a+b\r\n${head('image/png', 'base64')}${picture}\r\n--a+b--\r\n`,
  },
];
for (const { name, mail, plain } of cases) {
  test(`a mail is read as people read it: ${name}`, () => {
    assert.ok(isMail(Buffer.from(mail)));
    assert.equal(plainMail(Buffer.from(mail)).toString(), plain);
    // A mail that is already plain must come back unchanged, so a second pass does no harm.
    assert.equal(plainMail(Buffer.from(plain)).toString(), plain);
  });
}
