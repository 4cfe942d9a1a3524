import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createMemoryShell } from '../../../../shell/memory/index.ts';
import { DebuggerBridge } from './debugger-bridge.ts';
import { acquireDebugger } from './transport.ts';

const ATS = 'https://jobs.lever.co';

interface Frame {
  url: string;
  fields: number;
}

const cases: { name: string; main: number; frames: Frame[]; after?: number; promotes: string | null; kind?: string }[] =
  [
    { name: 'as many fields as the page', main: 5, frames: [{ url: 'https://a.example/', fields: 5 }], promotes: null },
    {
      name: 'more fields than the page',
      main: 5,
      frames: [{ url: 'https://a.example/', fields: 6 }],
      promotes: 'https://a.example/',
    },
    {
      name: 'an application form beats any number of fields',
      main: 20,
      frames: [
        { url: 'https://a.example/', fields: 30 },
        { url: `${ATS}/a`, fields: 4 },
        { url: `${ATS}/b`, fields: 7 },
      ],
      promotes: `${ATS}/b`,
    },
    {
      name: 'the earlier of two equal ones',
      main: 0,
      frames: [
        { url: 'https://a.example/', fields: 6 },
        { url: 'https://b.example/', fields: 6 },
      ],
      promotes: 'https://a.example/',
    },
    {
      name: 'neither local addresses nor frames without a form',
      main: 0,
      frames: [
        { url: 'http://localhost/', fields: 9 },
        { url: 'about:srcdoc', fields: 9 },
        { url: `${ATS}/a`, fields: 2 },
      ],
      promotes: null,
    },
    {
      name: 'a form that does not show alone',
      main: 0,
      frames: [{ url: `${ATS}/a`, fields: 3 }],
      after: 2,
      promotes: `${ATS}/a`,
      kind: 'promoted-empty',
    },
  ];

for (const { name, main, frames, after = 3, promotes, kind = 'promoted' } of cases) {
  test(`the form that becomes the page: ${name}`, async () => {
    const shell = createMemoryShell();
    const page = shell.createHiddenPage();
    let shown = main;
    shell.answers.command = (method, _params, _page, sessionId) => {
      if (method === 'Page.getFrameTree') return { frameTree: { frame: { id: 'main', url: 'https://page.example/' } } };
      if (method === 'Page.navigate') shown = after;
      if (method === 'Runtime.evaluate') {
        return { result: { value: sessionId === undefined ? shown : frames[Number(sessionId)]!.fields } };
      }
    };
    const bridge = new DebuggerBridge(await acquireDebugger(page), () => page.url, { formWaitMs: 0 });
    await bridge.init();
    for (const [index, { url }] of frames.entries()) {
      const params = { sessionId: String(index), targetInfo: { type: 'iframe', targetId: `frame ${index}`, url } };
      shell.page(page).debugger.events.emit('message', { method: 'Target.attachedToTarget', params });
    }

    const result = await bridge.promoteFormFrameToTopLevel();

    assert.deepEqual(result, promotes === null ? { kind: 'no-iframe-form' } : { kind, url: promotes });
    const went = shell.page(page).debugger.commands.filter(({ method }) => method === 'Page.navigate');
    assert.deepEqual(
      went.map(({ params }) => params.url),
      promotes === null ? [] : [promotes],
    );
  });
}
