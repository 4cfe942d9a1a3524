import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { KeyPress, MenuItem } from '../../types.ts';
import type { Target } from '../contract.ts';
import { startTestEngine, type TestEngine, until } from '../testing/engine.ts';
import { HostMenus } from './menus.ts';

let engine: TestEngine;
let menus: HostMenus;
let host: string;
let view: Target;
const done: string[] = [];
const item = (label: string, more: MenuItem = {}): MenuItem => ({ label, click: () => done.push(label), ...more });

before(async () => {
  engine = await startTestEngine();
  host = engine.engine.hostTarget.sessionId;
  menus = new HostMenus(Promise.resolve(engine.engine), { quit: () => done.push('quit') });
  menus.setApplicationMenu([
    { label: 'File', submenu: [item('New Tab', { accelerator: 'CmdOrCtrl+T' }), { role: 'hide' }, { role: 'quit' }] },
    { label: 'Edit', submenu: [{ role: 'copy' }, { role: 'selectAll' }] },
    {
      label: 'Tabs',
      submenu: [
        item('Tab 1', { accelerator: 'Ctrl+1', hidden: true }),
        item('Off', { accelerator: 'F2', disabled: true }),
      ],
    },
  ]);
  const place = engine.openPlace();
  view = await place.open();
  await evaluate(
    view.sessionId,
    `document.body.innerHTML = '<input value="some text">'; document.querySelector('input').focus()`,
  );
  await place.watchKeys(view.sessionId);
  await engine.host.call('showView', place.id, true, 1);
  await place.focus();
});
after(() => engine.close());

test('accelerators of hidden items work; disabled ones, and what the menu cannot do itself, are left to the page', async () => {
  done.length = 0;
  assert.equal(menus.takeKey(press('t', { control: true })), true);
  assert.equal(menus.takeKey(press('1', { control: true })), true);
  assert.equal(menus.takeKey(press('q', { control: true })), true);
  assert.equal(menus.takeKey(press('c', { control: true })), false);
  assert.equal(menus.takeKey(press('h', { control: true })), false);
  assert.equal(menus.takeKey(press('F2')), false);
  assert.deepEqual(done, ['New Tab', 'Tab 1', 'quit']);
});

test('F10 opens the menu, which the keyboard steers', async () => {
  done.length = 0;
  assert.equal(menus.takeKey(press('F10')), true);
  await shown(`document.activeElement.textContent.startsWith('New Tab')`);
  for (const key of ['ArrowRight', 'ArrowLeft', 'ArrowDown', 'n']) await type(key);
  await type('Enter');
  await shown(`!document.querySelector('.menu')`);
  await until(() => done.length > 0);
  assert.deepEqual(done, ['New Tab']);
});

test('a context menu has closed before its item is clicked; standard items act on the focused view', async () => {
  done.length = 0;
  const menu = [item('Copy Link', { id: 'copy-link' }), { role: 'selectAll' } as const];
  const closed = menus.popup(menu, { x: 5000, y: 10 }).then((id) => done.push(`closed with ${id}`));
  await shown(`document.querySelector('.menu')`);
  await choose('Copy Link');
  await closed;
  await until(() => done.length > 1);
  assert.deepEqual(done, ['closed with copy-link', 'Copy Link']);

  const selected = menus.popup([{ role: 'selectAll' }], { x: 10, y: 10 });
  await shown(`document.querySelector('.menu')`);
  await choose('Select All');
  assert.equal(await selected, null);
  const selection = `(({ value, selectionStart, selectionEnd }) => value.slice(selectionStart, selectionEnd))
    (document.querySelector('input'))`;
  await until(async () => (await evaluate(view.sessionId, selection)) === 'some text');
});

test('Escape and a click beside it close a context menu', async () => {
  const ways = [() => type('Escape'), () => click(500, 5)];
  for (const close of ways) {
    const chosen = menus.popup([item('Reload')], { x: 10, y: 10 });
    await shown(`document.querySelector('.menu')`);
    await sleep(50); // the engine moves the focus out of the view a moment later
    await close();
    assert.equal(await chosen, null);
  }
});

function press(key: string, held: Partial<KeyPress['modifiers']> = {}) {
  const modifiers = { alt: false, control: false, meta: false, shift: false, ...held };
  return { type: 'keyDown' as const, key, code: key, modifiers };
}

async function evaluate(sessionId: string, expression: string): Promise<unknown> {
  return (await engine.protocol.send('Runtime.evaluate', { expression, returnByValue: true }, sessionId)).result.value;
}

async function shown(condition: string): Promise<void> {
  await until(() => evaluate(host, `Boolean(${condition})`));
}

async function choose(label: string): Promise<void> {
  await evaluate(
    host,
    `[...document.querySelectorAll('.menu-item')].find((it) => it.textContent.startsWith('${label}')).click()`,
  );
}

async function type(key: string): Promise<void> {
  const text = { Enter: '\r', n: 'n' }[key];
  const params = { key, code: key, text, windowsVirtualKeyCode: { Enter: 13, Escape: 27 }[key] };
  await engine.protocol.send('Input.dispatchKeyEvent', { type: 'keyDown', ...params }, host);
  await engine.protocol.send('Input.dispatchKeyEvent', { type: 'keyUp', key, code: key }, host);
}

async function click(x: number, y: number): Promise<void> {
  const params = { x, y, button: 'left', clickCount: 1 } as const;
  await engine.protocol.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...params }, host);
  await engine.protocol.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...params }, host);
}
