/*
 * Pins the prologue byte for byte, for a paired phone and for one that is pairing, and checks that
 * a context with unknown or contradictory values throws a `ProtocolError` with the right code.
 * Each refused case changes one field of a valid context.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildPrologue, type PrologueContext } from './prologue.ts';

/**
 * The 4 and the 8 stay, so `id(1)` is "11111111-1111-4111-8111-111111111111". A digit of its own
 * for each id makes swapped fields show.
 */
const id = (digit: number) => '00000000-0000-4000-8000-000000000000'.replaceAll('0', String(digit));
const paired: PrologueContext = {
  environment: 'production',
  accountId: id(1),
  desktopId: id(2),
  phoneInstallationId: id(3),
  connectionId: id(4),
  mode: 'paired',
  invitationId: null,
};
const pairing: PrologueContext = { ...paired, environment: 'development', mode: 'pairing', invitationId: id(5) };

test('a session is bound to its whole context, in a fixed order', () => {
  const hex = (digit: number) => id(digit).replaceAll('-', '');
  const ids = [1, 2, 3, 4].map(hex).join('');
  const label = Buffer.from('RemoteLink/1\0').toString('hex');
  // Production has index 2 and paired has 0. Without an invitation its place holds 16 zero bytes,
  // so the length is the same as with one.
  assert.equal(buildPrologue(paired).toString('hex'), `${label}02${ids}00${'00'.repeat(16)}`);
  assert.equal(buildPrologue(pairing).toString('hex'), `${label}00${ids}01${hex(5)}`);
});

/**
 * The invitation of zeros has to be refused because its bytes would equal those written for no
 * invitation.
 */
const refused: { name: string; context: PrologueContext; code: string }[] = [
  { name: 'an unknown environment', context: { ...paired, environment: 'test' }, code: 'invalid_context' },
  { name: 'an unknown mode', context: { ...paired, mode: 'other' as 'paired' }, code: 'invalid_context' },
  { name: 'pairing without an invitation', context: { ...pairing, invitationId: null }, code: 'invalid_context' },
  { name: 'an invitation of a paired phone', context: { ...paired, invitationId: id(5) }, code: 'invalid_context' },
  {
    name: 'an invitation that reads like none',
    context: { ...pairing, invitationId: '00000000-0000-0000-0000-000000000000' },
    code: 'invalid_context',
  },
  {
    name: 'an id in upper case',
    context: { ...paired, accountId: 'AAAAAAAA-0000-4000-8000-000000000000' },
    code: 'invalid_uuid',
  },
];

for (const { name, context, code } of refused) {
  test(`refused: ${name}`, () => assert.throws(() => buildPrologue(context), { name: 'ProtocolError', code }));
}
