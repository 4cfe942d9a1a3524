/*
 * Runs the command policy over two tables, one of commands that must pass and one of commands that
 * must be refused with a given error. `debugCommand` returns nothing, so passing means that it
 * does not throw.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { debugCommand } from './debug-policy.ts';

const allowed: [method: string, params?: Record<string, unknown>][] = [
  ['Runtime.evaluate', { expression: 'document.cookie' }],
  ['Input.dispatchMouseEvent'],
  ['Input.dispatchDragEvent', { type: 'drop', data: { items: [], dragOperationsMask: 1 } }],
  ['Page.navigate', { url: 'http://localhost:3000/' }],
];
test('commands for the page pass', () => {
  for (const [method, params = {}] of allowed) debugCommand(method, params);
});

/**
 * The error expected of a refused row that names none of its own. `assert.throws` compares just
 * the properties listed here.
 */
const OUTSIDE = { code: 'unauthorized', userMessage: 'This CDP command is outside the owned browser target.' };
const message = JSON.stringify({ id: 1, method: 'Storage.getCookies' });
/**
 * Names are matched by their exact case, so `network` is not an allowed domain. The row of 32,000
 * letters "é" shows that bytes count: they make 64,000 bytes, and the JSON around them goes over
 * the limit.
 */
const refused: { method: string; params?: Record<string, unknown>; error?: object }[] = [
  { method: 'Target.attachToTarget' },
  { method: 'Target.sendMessageToTarget', params: { sessionId: 'other', message } },
  { method: 'Storage.getCookies' },
  { method: 'Browser.setDownloadBehavior' },
  { method: 'IO.read' },
  { method: 'Network.getAllCookies' },
  { method: 'network.getAllCookies' },
  { method: 'NETWORK.getCookies' },
  { method: 'Page.setDownloadBehavior' },
  { method: 'DOM.setFileInputFiles', params: { files: ['/etc/passwd'] } },
  { method: 'Input.dispatchDragEvent', params: { data: { items: [], files: ['/etc/passwd'] } } },
  { method: 'constructor.name' },
  { method: 'Page.navigate', error: { code: 'invalid_args', userMessage: undefined } },
  {
    method: 'Page.navigate',
    params: { url: 'file:///etc/passwd' },
    error: { userMessage: 'The website command must stay on its declared origin.' },
  },
  {
    method: 'Runtime.evaluate',
    params: { expression: 'é'.repeat(32_000) },
    error: { userMessage: 'CDP parameters exceed 64 KB.' },
  },
];
for (const { method, params = {}, error = OUTSIDE } of refused) {
  // Tells rows of the same method apart in the test names, cut so that the long expression does
  // not fill the report.
  const shown = JSON.stringify(params).slice(0, 60);
  test(`${method} ${shown} is refused`, () => assert.throws(() => debugCommand(method, params), error));
}
