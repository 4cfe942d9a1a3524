/*
 * Checks the page type for a table of addresses, with hosts and paths that nearly match beside
 * those that do.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { detectPageType } from './page-type.ts';

/**
 * Without a third entry the result must have no `platform` at all, because the strict comparison
 * tells a missing property from an undefined one. `no address` makes the URL parser throw and
 * takes the path of the caught error.
 */
const cases: [url: string, type: string, platform?: string][] = [
  ['https://boards.greenhouse.io/acme/jobs/1', 'ats-form', 'Greenhouse'],
  ['HTTPS://JOB-BOARDS.GREENHOUSE.IO/ACME', 'ats-form', 'Greenhouse'],
  ['https://jobs.lever.co/acme/1/apply', 'ats-form', 'Lever'],
  ['https://jobs.ashbyhq.com/acme', 'ats-form', 'Ashby'],
  ['https://jobs.smartrecruiters.com/acme/1', 'ats-form', 'SmartRecruiters'],
  ['https://acme.wd1.myworkdayjobs.com/careers', 'ats-form', 'Workday'],
  ['https://careers-acme.icims.com/jobs/1', 'ats-form', 'iCIMS'],
  ['https://acme.taleo.net/careersection', 'ats-form', 'Taleo'],
  ['https://www.linkedin.com/jobs/VIEW/1', 'job-listing', 'LinkedIn'],
  ['https://indeed.com/viewjob?jk=1', 'job-listing', 'Indeed'],
  ['https://www.glassdoor.com/job-listing/1', 'job-listing', 'Glassdoor'],
  ['https://www.linkedin.com/in/ada', 'unknown'],
  ['https://boards.greenhouse.io.example.com/', 'unknown'],
  ['https://notmyworkdayjobs.com/', 'unknown'],
  ['https://notlinkedin.com/jobs/view/1', 'unknown'],
  ['https://icims.com/', 'unknown'],
  ['no address', 'unknown'],
];

test('a page is known by the end of its host', () => {
  for (const [url, type, platform] of cases) {
    // The address is the message, so a failure names its row.
    assert.deepEqual(detectPageType(url), platform ? { type, platform } : { type }, url);
  }
});
