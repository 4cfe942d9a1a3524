/*
 * Gives tests an execution service on a real harness, together with the interactions, one
 * registered app and helpers to wait for a run. `openExecution` opens the harness first, puts the
 * services over its chat database and registers the app with the names of the given tools. A test
 * can then start runs through the service and use `until` to wait for the state it needs. Disposal
 * goes the other way, from the services down to the harness.
 */
import Type from 'typebox';
import { AppExecutionService, executionEntries, loadWorkloadImageKey } from '../../capabilities/harness/index.ts';
import { CHAT_DEFINITION } from '../../platform/chat/index.ts';
import { InteractionService } from '../../platform/interactions/index.ts';
import type { ModelTool, ToolContext } from '../../platform/tool-base/index.ts';
import type { AppDefinition, RunSnapshot } from '../../shared/sdk/index.ts';
import { openHarness, TEST_APP, type TestHarness } from './testing-harness.ts';

type Options = ConstructorParameters<typeof AppExecutionService>[0];

export interface TestExecution extends TestHarness {
  service: AppExecutionService;
  interactions: InteractionService;
  definition: AppDefinition;
}

/**
 * For example, 'Ada writes' becomes '__PII_FIRST_NAME__ writes', and `restore` turns it back. The
 * match is case-sensitive, so 'ada' stays as it is.
 */
const ADA = {
  redact: (text: string) => text.replaceAll('Ada', '__PII_FIRST_NAME__'),
  restore: (text: string) => text.replaceAll('__PII_FIRST_NAME__', 'Ada'),
};

/**
 * Runs of apps over the files of a folder, as the program makes them. The app `notes` is registered, and its profile
 * `main` has the given tools. The user is called Ada, unless another `redactor` is given.
 */
export async function openExecution(
  userData: string,
  model: Parameters<typeof openHarness>[1],
  {
    tools = [],
    redactor = ADA,
    ...options
  }: { tools?: readonly ModelTool[]; redactor?: typeof ADA } & Partial<Omit<Options, 'tools' | 'redactor'>> = {},
  resolve?: NonNullable<Parameters<typeof openHarness>[2]>['resolve'],
): Promise<TestExecution> {
  const opened = await openHarness(userData, model, { redactor, ...(resolve && { resolve }) });
  const { harness, access, databases, entries } = opened;
  const db = databases.chat.get();
  const interactions = new InteractionService(db, {
    key: loadWorkloadImageKey(db),
    redact: (text) => redactor.redact(text),
    // `service` is declared only below. That works because the callback runs later; a call during
    // this constructor would throw a ReferenceError.
    live: (appId, runId) => service.live(appId, runId),
  });
  const service: AppExecutionService = new AppExecutionService({
    interactions,
    db,
    access,
    runtime: harness,
    redactor,
    // Tools are keyed by name, so of two with the same name the last one stays. The `options`
    // after this line may replace the defaults above, but not the tools or the redactor, which
    // were taken out of them.
    tools: () => new Map(tools.map((tool) => [tool.name, { actions: [], tool }])),
    ...options,
  });
  entries.cap.register(executionEntries(service));
  const definition = appDefinition(tools.map(({ name }) => name));
  service.register(definition, 'revision-1');
  return {
    ...opened,
    service,
    interactions,
    definition,
    async [Symbol.asyncDispose]() {
      // The services still use the databases, so they close before the harness does, which closes
      // the files.
      await service.close();
      interactions.close();
      await opened[Symbol.asyncDispose]();
    },
  };
}

/** The run once it is as the test needs it. */
export function until({ service }: TestExecution, runId: string, isReached: (run: RunSnapshot) => boolean) {
  const { promise, resolve } = Promise.withResolvers<RunSnapshot>();
  // Reads the run afresh at each change, whichever run the change was about, and stops listening
  // once the condition holds.
  const look = () => {
    const run = service.history(TEST_APP.id, runId);
    if (!isReached(run)) return;
    stop();
    resolve(run);
  };
  const stop = service.onChange(look);
  // Covers a run that is already there and will report no further change. It comes after the
  // subscription, so `stop` is set when `look` calls it. If the condition never holds, the promise
  // stays pending.
  look();
  return promise;
}

export const hasEnded = ({ state }: RunSnapshot) => state !== 'queued' && state !== 'running';

/** Asks the user, as every run may. */
export const ASK_TOOL: ModelTool = {
  name: 'ask',
  label: 'Ask',
  description: 'Asks.',
  parameters: Type.Object({}),
  async execute(_id, _args, _onUpdate, { interactions }: ToolContext, _invocation, { abortSignal }) {
    // Without an answer, the state itself becomes the tool's text, so a test can see how the
    // question ended. The tool counts on `interactions` being present.
    const outcome = await interactions!.ask({ question: 'Which one?', fieldLabel: '', pii: false }, abortSignal);
    return { content: [{ type: 'text', text: outcome.state === 'answered' ? outcome.answer : outcome.state }] };
  },
};

/** The chat as it is registered where only its words matter. */
export const CHAT_WITHOUT_TOOLS: AppDefinition = {
  ...CHAT_DEFINITION,
  profiles: CHAT_DEFINITION.profiles.map((profile) => ({ ...profile, tools: [] })),
};

/**
 * The one profile lists the tools by name only; the tools themselves reach the execution through
 * its `tools` map.
 */
function appDefinition(tools: string[]): AppDefinition {
  return {
    formatVersion: 1,
    id: TEST_APP.id,
    name: TEST_APP.name,
    actions: ['ai.use'],
    profiles: [{ name: 'main', instructions: 'Help Ada.', tools, thinkingLevel: 'off', piiPolicy: 'redact' }],
    collections: [],
  };
}
