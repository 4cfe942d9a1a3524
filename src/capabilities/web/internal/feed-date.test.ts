import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readDate } from './feed-date.ts';

const dates: Record<string, string[]> = {
  '2027-01-01T09:00:00.000Z': [
    'Fri, 01 Jan 2027 09:00:00 GMT',
    'Fri, 1 Jan 27 9:00 Z',
    'Fri, 01 Jan 2027 10:00:00 +0100 (CET)',
    'Fri, 01 Jan 2027 11:00:00 GMT+0200',
    'Fri, 01 Jan 2027 11:00:00 UTC+2',
    'Fri, 01 Jan 2027 11:00:00 GMT+02:00',
    'Fri, 01 Jan 2027 04:00:00 EST',
    'Fri, 01 Jan 2027 05:30:00 -0330',
    'Fri Jan  1 09:00:00 UTC 2027',
    'Fri Jan 01 2027 10:00:00 GMT+0100 (Central European Standard Time)',
    'January 1st, 2027 at 9:00 a.m.',
    '1/1/2027 9:00:00 AM',
    '2027-01-01T09:00:00',
    '2027-01-01T10:00:00.000+01',
    '2027-01-01 09:00:00 +0000 UTC',
    '20270101T090000Z',
    'ven., 01 janv. 2027 10:00:00 +0100',
    '1 de enero de 2027 9:00',
    '01.01.2027 10:00 MEZ',
  ],
  '2027-03-02T00:00:00.000Z': ['2027-03-02', '02 Mar 2027', 'Di, 2. März 2027', '02.03.2027', '2027-03-01T24:00:00Z'],
  '2027-03-01T12:30:05.250Z': ['2027-03-01T12:30:05.25Z', 'Mar 1, 2027 12:30:05.250 PM'],
  '2027-01-01T00:00:00.000Z': ['2027', '2027-01'],
  '0001-01-01T00:00:00.000Z': ['0001-01-01T00:00:00Z'],
};

for (const [instant, texts] of Object.entries(dates)) {
  for (const text of texts) test(`${text} is ${instant}`, () => assert.equal(readDate(text), instant));
}

for (const text of [
  'soon',
  'Issue 5',
  'Issue 5, 2027',
  'Marketing 5, 2027',
  '5',
  '1798794000',
  '31 Feb 2027',
  '2027-02-31T10:00:00Z',
  '2027-13-01',
  '2027-01-01T25:00:00Z',
  '2027-01-01T10:60:00Z',
  'Fri, 01 Jan 2027 13:00 PM',
  'Fri, 01 Jan 2027 10:00:00 Mars',
]) {
  test(`${text} is no date`, () => assert.equal(readDate(text), null));
}
