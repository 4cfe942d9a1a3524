/*
 * Runs `validateOffer` over a table of offers and expects the mark it reads, or null for a
 * refusal. One good offer is joined from a session part and a video part, and many of the cases
 * change a single thing in it, so that a failing case points to one check.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validateOffer } from './offer.ts';

/**
 * Its `a=sendrecv` stands before the video, where directions are not counted, so the good offer
 * still has just one.
 */
const SESSION = ['v=0', 'a=sendrecv', 'a=ice-ufrag:session', 'a=fingerprint:sha-256 AB'];
/**
 * The mark has four characters, the fewest allowed, so `ab+` is refused.
 */
const VIDEO = ['m=video 9 UDP/TLS/RTP/SAVPF 96', 'a=recvonly', 'a=ice-ufrag:ab+/'];
const lines = (...parts: string[][]) => parts.flat().join('\n');
const OFFER = lines(SESSION, VIDEO);
/**
 * Empty lines are dropped when the offer is split, so the padding changes only its length.
 */
const long = (length: number) => OFFER.padEnd(length, '\n');

/**
 * Attributes are looked up in the video first. An empty `a=fingerprint:` there is found before the
 * good one of the session, and the offer is refused.
 */
const offers: { name: string; sdp: string; mark: string | null }[] = [
  { name: 'the mark of the video counts before that of the session', sdp: OFFER, mark: 'ab+/' },
  { name: 'the mark of the session does', sdp: lines(SESSION, VIDEO.slice(0, 2)), mark: 'session' },
  { name: 'other ends of lines, and empty ones', sdp: OFFER.replaceAll('\n', '\r\n\r\n'), mark: 'ab+/' },
  { name: 'as long as it may be', sdp: long(16_384), mark: 'ab+/' },
  { name: 'too long', sdp: long(16_385), mark: null },
  { name: 'empty', sdp: '', mark: null },
  { name: 'another version', sdp: OFFER.replace('v=0', 'v=0 '), mark: null },
  { name: 'no video', sdp: lines(SESSION, ['a=recvonly']), mark: null },
  { name: 'sound', sdp: OFFER.replace('m=video', 'm=audio'), mark: null },
  { name: 'sound beside the video', sdp: lines(SESSION, VIDEO, ['m=audio 9 x 1']), mark: null },
  { name: 'a channel for data', sdp: lines(SESSION, VIDEO, ['m=application 9 x 1']), mark: null },
  { name: 'a video that is sent', sdp: OFFER.replace('a=recvonly', 'a=sendrecv'), mark: null },
  { name: 'a video of two directions', sdp: lines(SESSION, VIDEO, ['a=inactive']), mark: null },
  { name: 'a video of no direction', sdp: OFFER.replace('a=recvonly\n', ''), mark: null },
  { name: 'no encryption', sdp: OFFER.replace('sha-256 AB', ''), mark: null },
  { name: 'an empty key before one of the session', sdp: lines(SESSION, VIDEO, ['a=fingerprint:']), mark: null },
  { name: 'no mark', sdp: OFFER.replaceAll('ice-ufrag', 'ice-pwd'), mark: null },
  { name: 'a short mark', sdp: OFFER.replace('ab+/', 'ab+'), mark: null },
  { name: 'a mark with another character', sdp: OFFER.replace('ab+/', 'ab-c'), mark: null },
];

for (const { name, sdp, mark } of offers) {
  test(`an offer: ${name}`, () => assert.equal(validateOffer(sdp), mark));
}
