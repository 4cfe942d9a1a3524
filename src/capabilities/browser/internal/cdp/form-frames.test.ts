/*
 * Runs form promotion and form focusing of the bridge against an in-memory shell whose command
 * hook plays the engine. The hook answers every field count from plain numbers, so a case is just
 * the counts and addresses of its frames, and no real page is rendered. Frames join by emitted
 * attach events after the bridge is initialised. The results are then read from the return value
 * and from the commands that the page recorded.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as immediately } from 'node:timers/promises';
import { createMemoryShell } from '../../../../shell/memory/index.ts';
import { DebuggerBridge } from './debugger-bridge.ts';
import { acquireDebugger } from './transport.ts';

const ATS = 'https://jobs.lever.co';

interface Frame {
  url: string;
  /**
   * The count the frame's session reports; infinity stands for a frame that never answers.
   */
  fields: number;
}

/**
 * `main` and `after` are the main frame's counts before and after navigating. With 20 in the main
 * frame, the form with 7 still wins over those with 30 and 4, since the kind of address is
 * compared before the number of fields. A null `promotes` means that no navigation may happen at
 * all.
 */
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

/** A page on which every frame runs in a process of its own. */
async function openBridge(frames: Frame[], main: number, after = main) {
  const shell = createMemoryShell();
  const page = shell.page(shell.createHiddenPage());
  let shown = main;
  shell.answers.command = (method, _params, _page, sessionId) => {
    if (method === 'Page.getFrameTree') return { frameTree: { frame: { id: 'main', url: 'https://page.example/' } } };
    if (method === 'Page.navigate') shown = after;
    if (method !== 'Runtime.evaluate') return {};
    // Session ids are the indexes into `frames`, and no session means the main frame.
    const fields = sessionId === undefined ? shown : frames[Number(sessionId)]!.fields;
    return fields === Number.POSITIVE_INFINITY ? new Promise(() => {}) : { result: { value: fields } };
  };
  // With no time to wait, the promoted page is counted once and then given up, so the empty case
  // ends at once.
  const bridge = new DebuggerBridge(await acquireDebugger(page), () => page.url, { formWaitMs: 0 });
  await bridge.init();
  for (const [index, { url }] of frames.entries()) {
    const params = { sessionId: String(index), targetInfo: { type: 'iframe', targetId: `frame ${index}`, url } };
    page.debugger.events.emit('message', { method: 'Target.attachedToTarget', params });
  }
  return { page, bridge };
}

// Three fields are just enough for a form, so a promoted page counts as rendered unless the case
// sets `after` lower.
for (const { name, main, frames, after = 3, promotes, kind = 'promoted' } of cases) {
  test(`the form that becomes the page: ${name}`, async () => {
    const { page, bridge } = await openBridge(frames, main, after);
    const result = await bridge.promoteFormFrameToTopLevel();
    assert.deepEqual(result, promotes === null ? { kind: 'no-iframe-form' } : { kind, url: promotes });
    const went = page.debugger.commands.filter(({ method }) => method === 'Page.navigate');
    assert.deepEqual(
      went.map(({ params }) => params.url),
      promotes === null ? [] : [promotes],
    );
  });
}

const endings: { name: string; leaves: boolean; chosen?: string }[] = [
  { name: 'holds up no form', leaves: false, chosen: '1' },
  { name: 'outlasts the frame of the form', leaves: true },
];

for (const { name, leaves, chosen } of endings) {
  test(`a frame that hangs ${name}`, async (t) => {
    // Enabled before any counting starts, so that the limit on the hanging frame runs on the
    // mocked clock.
    t.mock.timers.enable({ apis: ['setTimeout'] });
    const frames = [
      { url: 'https://ads.example/', fields: Number.POSITIVE_INFINITY },
      { url: 'https://a.example/', fields: 3 },
    ];
    const { page, bridge } = await openBridge(frames, 0);
    const focusing = bridge.focusFormFrame();
    await immediately(); // the other frame has answered
    const params = { sessionId: '1' };
    // Its count of 3 is already in, but the hanging frame comes first and is still awaited, so
    // only the later check of the session can rule it out.
    if (leaves) page.debugger.events.emit('message', { method: 'Target.detachedFromTarget', params });
    t.mock.timers.tick(5_000);
    assert.equal(await focusing, !leaves);
    // Any relayed command would do: it carries the active session, which stays undefined if no
    // frame was chosen.
    await bridge.cdpSend('DOM.getDocument');
    assert.equal(page.debugger.commands.at(-1)?.sessionId, chosen);
  });
}
