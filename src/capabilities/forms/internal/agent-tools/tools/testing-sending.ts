/*
 * Opens one browser tab on a local page and gives tests of the form tools what they need to see
 * whether a press sent the form. `show` stores the markup and loads it, `startRun` makes a fill
 * run on that tab, and `notes` reads from the title what happened. Page body, tab and scanned
 * forms are shared by the whole test file, so its tests must take turns.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before } from 'node:test';
import { startTestPages, type TestPages } from '../../../../../shell/chromium/testing/pages.ts';
import { openTestBridge } from '../../../../browser/testing.ts';
import type { PrivateFillRun } from '../fill-run.ts';
import { createTabFillRun } from '../tab-fill-run.ts';

// Whoever imports this has the engine open until the end of its tests.

const REFUSAL = 'This would send the form. Call submit for that, once the user has asked for it.';
export const refused = { ok: false, error: REFUSAL };
export const KEY_PRESSED = {
  ok: true,
  advice: 'Only a key was pressed. If the page has not taken it, click the button that is meant, then call submit.',
};

/** A page notes in its title what was pressed. */
export const FIELDS = '<label>Name <input id="name"></label> <label>City <input></label>';
/**
 * The name stands inside a quoted script string within an attribute, so it must hold no quotes.
 */
export const button = (name: string, rest = '') => `<button onclick="note('${name}')" ${rest}>${name}</button>`;
/**
 * `return false` keeps the page from leaving, which would lose the notes in its title.
 */
export const form = (content: string) => `<form onsubmit="note('sent'); return false">${content}</form>`;

export let engine: TestPages;
export let tab: { tabId: string; bridge: Awaited<ReturnType<typeof openTestBridge>> };
let body = '';
/**
 * Runs share this set, so a form scanned in one run counts as scanned in the next.
 */
export const scannedForms = new Set<string>();
export const folder = mkdtempSync(join(tmpdir(), 'zivra-sending-'));

before(async () => {
  engine = await startTestPages((_request, response) => {
    response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(`<!doctype html><title>-</title>
      <script>const note = (step) => { document.title += ' ' + step; };</script>${body}`);
  });
  tab = { tabId: 'tab', bridge: await openTestBridge(engine.openPage()) };
});
after(async () => {
  await tab.bridge.close();
  await engine.close();
  rmSync(folder, { recursive: true });
});

export function startRun(profile = {}): PrivateFillRun {
  const signal = new AbortController().signal;
  return createTabFillRun({ source: { current: async () => tab }, profile, signal, scannedForms });
}

/**
 * The server reads `body` when the request comes, so it is set before the tab navigates.
 */
export async function show(content: string, host = '127.0.0.1'): Promise<void> {
  body = content;
  await tab.bridge.navigate(engine.site.replace('127.0.0.1', host));
}

/**
 * A press on "Save" that sends the form leaves "- Save sent", read as "Save sent". An untouched
 * page gives an empty text.
 */
export const notes = async () => String(await tab.bridge.evaluate('document.title')).replace(/^- ?/, '');

export const search = form(`<input aria-label="Search"> ${button('Apply filter')}`);
export const boxes = '<input type="checkbox"> '.repeat(5);
export const byKey = `<script>onkeydown = (event) => { if (event.key === 'Enter') note('entered'); }</script>`;
export const writer = (name: string, rest = '') =>
  `<div contenteditable role="textbox" aria-label="${name}" ${rest}><br></div>`;
