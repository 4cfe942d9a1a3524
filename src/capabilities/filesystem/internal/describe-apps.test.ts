import assert from 'node:assert/strict';
import { test } from 'node:test';
import { appDefinitionSchema, matchesSchema } from '../../../shared/sdk/index.ts';
import { describeApps } from './describe-apps.ts';

test('the starter is an app whose view counts clicks until it is closed', async (t) => {
  const [manifest, view] = describeApps().starter;
  assert(matchesSchema(appDefinitionSchema, JSON.parse(manifest!.content)));

  const button = Object.assign(new EventTarget(), { textContent: '' });
  const shown: unknown[] = [];
  const root = { append: (it: unknown) => shown.push(it), replaceChildren: () => shown.splice(0) };
  Object.assign(globalThis, { document: { createElement: () => button } });
  t.after(() => Reflect.deleteProperty(globalThis, 'document'));

  const { mount } = await import(`data:text/javascript,${encodeURIComponent(view!.content)}`);
  const close = mount(root, {});
  assert.deepEqual(shown, [button]);
  assert.equal(button.textContent, 'Count: 0');
  const click = () => button.dispatchEvent(new Event('click'));
  click();
  click();
  assert.equal(button.textContent, 'Count: 2');
  close();
  click();
  assert.equal(button.textContent, 'Count: 2');
  assert.deepEqual(shown, []);
});
