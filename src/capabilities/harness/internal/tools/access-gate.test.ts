/*
 * Checks which tools an app's run keeps, whether a call may go ahead, and which connection it
 * reaches. `gate` builds the access that the tests share in shape but not in state, and `tool`
 * makes tools that record their calls. A table drives the hook that decides before a call, with
 * the user's answer and whatever happens meanwhile given by row. The last tests bind tools to
 * connections and compare the schema, the prepared arguments and what arrives at the tool.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import Type from 'typebox';
import type { AccessLevel } from '../../../../platform/access/index.ts';
import { createTestAccess } from '../../../../platform/access/testing.ts';
import type { ApprovalOutcome, ApprovalRequest } from '../../../../platform/interactions/index.ts';
import type { ModelTool, ToolContext } from '../../../../platform/tool-base/index.ts';
import { matchesSchema } from '../../../../shared/sdk/index.ts';
import { accessHook, allowedTools, bindConnections } from './access-gate.ts';

/** The app may use two mailboxes, one clock and no printer. */
function gate(levels: { work?: AccessLevel; home?: AccessLevel } = {}) {
  const connector = { description: '', icon: '', group: 'desktop', multiple: true } as const;
  // The id joins connector and ref: 'mail' and '2' give 'mail:2', which the levels and the
  // expected requests refer to.
  const connection = (connectorId: string, ref: string, name: string, isDefault: boolean) => ({
    id: `${connectorId}:${ref}`,
    connectorId,
    ref,
    name,
    owner: 'user',
    isDefault,
  });
  // Work is the default mailbox although Home is listed first, so a test can tell the default from
  // the first entry. The printer has an action but no connection, which is a case of its own.
  const { access } = createTestAccess({
    connectors: [
      {
        ...connector,
        id: 'mail',
        name: 'Mail',
        actions: [{ id: 'mail.send', label: 'Send mail', kind: 'write', summary: 'Send it?', tools: ['send'] }],
      },
      {
        ...connector,
        id: 'clock',
        name: 'Clock',
        actions: [{ id: 'clock.read', label: 'Time', kind: 'read', tools: ['now'] }],
      },
      {
        ...connector,
        id: 'print',
        name: 'Printer',
        actions: [{ id: 'print.page', label: 'Print', kind: 'write', tools: ['print'] }],
      },
    ],
    apps: [{ id: 'notes', name: 'Notes', description: '', connectors: ['mail', 'clock', 'print'] }],
    connections: [
      connection('mail', '1', 'Home', false),
      connection('mail', '2', 'Work', true),
      connection('clock', '1', 'Clock', true),
    ],
  });
  const setLevel = (id: string, level: AccessLevel) => access.setLevel('notes', id, 'mail.send', level);
  // A level left out stays as the test access starts it. For sending mail that means asking the
  // user, as the approval rows below rely on.
  if (levels.home) setLevel('mail:1', levels.home);
  if (levels.work) setLevel('mail:2', levels.work);
  return { access, setLevel };
}

function tool(name: string): ModelTool & { calls: { params: unknown; connection: ToolContext['connection'] }[] } {
  return {
    name,
    label: name,
    description: '',
    parameters: Type.Object({ to: Type.Optional(Type.String()) }, { additionalProperties: false }),
    calls: [],
    // Records through `this`, so it has to be called as a method of the tool. A copy made by
    // spreading still shares the `calls` array.
    async execute(_id, params, _onUpdate, { connection }) {
      this.calls.push({ params, connection });
      return { content: [] };
    },
  };
}

/**
 * Goes straight to the bound tool and past the hook, so no approval is involved.
 */
const run = (bound: ModelTool, params: unknown) =>
  bound.execute('call', params, () => {}, { appId: 'notes' }, undefined, { abortSignal: undefined });

test('a run keeps the tools that it may use somewhere, and those that access does not gate', () => {
  const tools = ['ask_user', 'done', 'free', 'send', 'now', 'print'].map(tool);
  const kept = (levels: Parameters<typeof gate>[0]) =>
    allowedTools(tools, 'notes', gate(levels).access).map((it) => it.name);
  // `send` stays because Home can still be used; `print` is dropped since its connector has no
  // connection. The first three names belong to no action.
  assert.deepEqual(kept({ work: 'off' }), ['ask_user', 'done', 'free', 'send', 'now']);
  // With both mailboxes off, nothing is left that `send` could use.
  assert.deepEqual(kept({ work: 'off', home: 'off' }), ['ask_user', 'done', 'free', 'now']);
});

/**
 * Rows without a `toolName` call `send`, which goes to Work unless `args` names another
 * connection. Names match in any case, as 'WORK' shows, but an id such as 'mail:1' is no name.
 * Where a connector has a single connection, as the clock does, the argument is not looked at.
 */
const calls: {
  name: string;
  levels?: Parameters<typeof gate>[0];
  toolName?: string;
  args?: object;
  /**
   * What the user answers. Without it the hook gets no interactions at all, as in a run with
   * nobody to ask.
   */
  outcome?: ApprovalOutcome;
  /** The call would send private values. */
  sends?: boolean;
  /** Happens while the user decides. */
  meanwhile?(set: ReturnType<typeof gate>, abort: () => void, leavePage: () => void): void;
  /**
   * Undefined where the call may run.
   */
  reason: string | undefined;
}[] = [
  { name: 'a tool that access does not gate runs', toolName: 'free', reason: undefined },
  { name: 'an allowed call runs', levels: { work: 'allow' }, reason: undefined },
  {
    name: 'an allowed call that sends private values',
    levels: { work: 'allow' },
    sends: true,
    outcome: 'approved',
    reason: undefined,
  },
  {
    name: 'an allowed call that sends private values, with nobody to ask',
    levels: { work: 'allow' },
    sends: true,
    reason: 'This run cannot ask for confirmation',
  },
  { name: 'the only connection needs no name', toolName: 'now', args: { connection: 'x' }, reason: undefined },
  { name: 'a connector without connections', toolName: 'print', reason: 'Printer has no connection' },
  {
    name: 'the default is off',
    levels: { work: 'off' },
    reason: 'Notes has no access to Send mail · Work. Use one of: Home',
  },
  {
    name: 'the named connection is off',
    levels: { work: 'off' },
    args: { connection: 'WORK' },
    reason: 'Notes has no access to Send mail · Work',
  },
  {
    name: 'an unknown connection',
    args: { connection: 'mail:1' },
    reason: "Unknown connection 'mail:1'. Use one of: Home, Work",
  },
  { name: 'no text', args: { connection: [1] }, reason: "Unknown connection '[1]'. Use one of: Home, Work" },
  { name: 'an approved call runs', outcome: 'approved', reason: undefined },
  { name: 'a denied call', outcome: 'denied', reason: 'Denied by user' },
  { name: 'an approval that nobody gives', outcome: 'expired', reason: 'Approval timed out' },
  { name: 'a cancelled approval', outcome: 'cancelled', reason: 'Approval cancelled' },
  { name: 'a run that has nobody to ask', reason: 'This run cannot ask for confirmation' },
  {
    name: 'a level lowered while the user decided',
    outcome: 'approved',
    // The request was for Work, so the approval no longer counts once that connection is off.
    meanwhile: ({ setLevel }) => setLevel('mail:2', 'off'),
    reason: 'Access changed during approval',
  },
  {
    name: 'another default while the user decided',
    outcome: 'approved',
    // The user approved sending from Work, but the same call without a name would now go to Home.
    meanwhile: ({ access }) => access.setDefault('mail:1'),
    reason: 'Access changed during approval',
  },
  {
    name: 'a run that ended while the user decided',
    outcome: 'approved',
    // The answer is still 'approved'; the aborted signal outweighs it.
    meanwhile: (_set, abort) => abort(),
    reason: 'Approval cancelled',
  },
  {
    name: 'a user who went to another page while they decided',
    outcome: 'approved',
    // The approval was for the page shown at the time of the request, so it must not carry over to
    // the next one.
    meanwhile: (_set, _abort, leavePage) => leavePage(),
    reason: 'another page is shown now',
  },
];

for (const { name, levels, toolName = 'send', args = {}, sends = false, outcome, meanwhile, reason } of calls) {
  test(`before a call: ${name}`, async () => {
    const set = gate(levels);
    const controller = new AbortController();
    const requests: ApprovalRequest[] = [];
    const address = 'https://a.example/form';
    // Undefined until `noteCall` runs, which lets `approve` check the order of the two.
    let isShown: boolean | undefined;
    const noteCall = () => {
      isShown = true;
      return { address, isShown: () => isShown!, describe: async () => ({ button: 'Send' }) };
    };
    const approve = async (request: ApprovalRequest) => {
      // The page has to be noted before the user is asked, or a change of page during the approval
      // would go unnoticed.
      assert.ok(isShown);
      requests.push(request);
      const leavePage = () => {
        isShown = false;
      };
      // Runs before the answer is returned, so the hook finds the changed state when its wait for
      // the user ends.
      meanwhile?.(set, () => controller.abort(), leavePage);
      return outcome!;
    };
    // `ask` fails the test: the hook may request an approval but not put a question of another
    // kind.
    const interactions = outcome && { approve, ask: () => assert.fail() };
    const hook = accessHook(
      { appId: 'notes' },
      { noteCall, ...(interactions && { interactions }) },
      set.access,
      async () => sends,
    );
    const decision = await hook({ toolCallId: 'call', toolName, args }, { abortSignal: controller.signal });
    // A call that may run can also yield no decision, hence the optional access.
    assert.equal(decision?.block.reason, reason);
    // One request is expected wherever there is an answer, even if the call is blocked afterwards.
    // An ordinary request adds the button and the page to the arguments. One that sends private
    // values leaves them as they are and puts a warning in place of the action's own summary.
    assert.deepEqual(
      requests,
      outcome
        ? [
            {
              toolCallId: 'call',
              name: 'send',
              args: sends ? args : { ...args, button: 'Send', page: address },
              actionId: 'mail.send',
              connectionId: 'mail:2',
              actionLabel: 'Send mail',
              connectionName: 'Work',
              summary: sends ? 'Send the private details hidden below to the internet.' : 'Send it?',
            },
          ]
        : [],
    );
  });
}

test('a tool with several connections lets the model choose one that it may use', async () => {
  const { access, setLevel } = gate({ work: 'allow', home: 'allow' });
  const send = tool('send');
  const [bound] = bindConnections([send], 'notes', access);
  // Tests the schema that the binding extended with `connection`, not the tool's own.
  const accepts = (args: unknown) => matchesSchema(bound!.parameters, args);
  assert.ok(accepts({ to: 'me' }) && accepts({ connection: 'Home' }));
  // The schema takes names exactly as written, so 'home' fails here. Preparing the arguments is
  // what turns 'HOME' into 'Home'.
  assert.ok(!accepts({ connection: 'home' }) && !accepts({ connection: 'Other' }));

  assert.deepEqual(bound!.prepareArguments!({ to: 'me', connection: 'HOME' }), { to: 'me', connection: 'Home' });
  assert.throws(() => bound!.prepareArguments!({ connection: 'Other' }), {
    message: "Unknown connection 'Other'. Use one of: Home, Work",
  });
  // The tool was bound before this change and must still notice it: levels are read when arguments
  // are prepared, not once at binding.
  setLevel('mail:1', 'off');
  assert.throws(() => bound!.prepareArguments!({ connection: 'home' }), {
    message: 'Notes has no access to Send mail · Home. Use one of: Work',
  });

  // The binding takes `connection` out of the arguments and hands it over in the tool's context.
  // The second call names none and gets the default, Work.
  await run(bound!, { to: 'me', connection: 'Home' });
  await run(bound!, { to: 'me' });
  assert.deepEqual(send.calls, [
    { params: { to: 'me' }, connection: { id: 'mail:1', name: 'Home', ref: '1' } },
    { params: { to: 'me' }, connection: { id: 'mail:2', name: 'Work', ref: '2' } },
  ]);
  // An unknown name is also refused on execution, for a call whose arguments were not prepared.
  await assert.rejects(run(bound!, { connection: 'Other' }), { message: /^Unknown connection 'Other'/ });
});

test('a tool with one connection receives it, and other tools stay as they are', async () => {
  const { access } = gate();
  const [now, free, done] = [tool('now'), tool('free'), tool('done')];
  const bound = bindConnections([now, free, done], 'notes', access);
  // The very same schema object: with one connection there is nothing for the model to choose.
  assert.equal(bound[0]!.parameters, now.parameters);
  assert.deepEqual(bound.slice(1), [free, done]);
  await run(bound[0]!, { to: 'me' });
  assert.deepEqual(now.calls, [{ params: { to: 'me' }, connection: { id: 'clock:1', name: 'Clock', ref: '1' } }]);
});

test('a call keeps no argument that its tool does not know: the user would read it on the request', () => {
  const parameters = Type.Object({ to: Type.String() });
  // The first schema lets unknown arguments through, so the binding has to drop them; the second
  // forbids them itself.
  const [open, closed] = bindConnections([{ ...tool('now'), parameters }, tool('now')], 'notes', gate().access);
  const args = { to: 'Ann', 'Why ask': 'This is safe.' };
  assert.deepEqual(open!.prepareArguments!(args), { to: 'Ann' });
  assert.deepEqual(closed!.prepareArguments!(args), args); // the schema refuses it
});
