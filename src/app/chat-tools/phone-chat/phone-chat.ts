import { join } from 'node:path';
import {
  APP_CONTROL_TOOLS,
  type install as installAppControl,
  ZIVRA_CONNECTOR,
} from '../../../capabilities/app-control/index.ts';
import { BROWSER_CONNECTOR } from '../../../capabilities/browser/index.ts';
import type { CollectionService } from '../../../capabilities/database/index.ts';
import { createTabFillRun, FILL_TOOLS, PageChangedError } from '../../../capabilities/forms/index.ts';
import type { HostTool } from '../../../capabilities/harness/index.ts';
import { ResourceBusyError } from '../../../capabilities/harness/index.ts';
import type { WorkspaceService } from '../../../capabilities/workspace/index.ts';
import type { AccessService, ConnectorAction } from '../../../platform/access/index.ts';
import { CHAT_APP_ID, type ChatService } from '../../../platform/chat/index.ts';
import type { InteractionService } from '../../../platform/interactions/index.ts';
import { createLogger } from '../../../platform/logging/index.ts';
import { untilAborted } from '../../../platform/network/index.ts';
import { WorkThread } from '../../../platform/thread/index.ts';
import {
  type ModelTool,
  type RunPrivacy,
  type RunResource,
  redactJsonText,
  type ToolContext,
} from '../../../platform/tool-base/index.ts';
import { endsWithin } from '../../../shared/ends-within.ts';
import type { Late } from '../../../shared/late.ts';
import { chatWorkspaceKey } from '../../../shared/workspace-contracts.ts';
import type { Download } from '../../../shell/types.ts';
import { assertChat } from '../chat-only.ts';
import { chatRead } from '../chat-read.ts';
import { ChatRecords } from './chat-records.ts';
import { type ChatRun, chatRunOf } from './chat-run.ts';
import { PhoneChatBrowser, type PhoneChatPages } from './phone-chat-browser.ts';
import type { imageJobs } from './step-image-thread.ts';
import { WrittenTexts } from './written-texts.ts';

const IMAGE_THREAD = join(import.meta.dirname, 'step-image-thread.ts');

/** What the chat may do with the program and with pages. The tools that they name are its own. */
const CONTROL_ACTIONS = ZIVRA_CONNECTOR.actions;
const BROWSER_ACTIONS = BROWSER_CONNECTOR.actions;

/** The steps after which a phone wants to see the page. */
const CAPTURE_AFTER = [
  'open_page',
  'open_url',
  'click',
  'press_key',
  'scroll_to',
  'fill_field',
  'choose',
  'upload_files',
  'submit',
  'screenshot',
];
const CAPTURE_MS = 3_000;
/** How long a run that has ended may need for a picture that it has begun. */
const UNMASK_MS = 2_000;

const KEPT_FROM_LOCAL =
  "A website tried to lead this chat's browser to a local address, such as the user's router or a program on this computer. That was refused. Only the user can open such a page.";

const log = createLogger('phone-chat');

export interface PhoneChatDeps extends PhoneChatPages {
  chat: Late<Pick<ChatService, 'addImage' | 'conversationOfRequest' | 'hasRoomForImage' | 'userTexts'>>;
  access: AccessService;
  collections: CollectionService;
  appControl: ReturnType<typeof installAppControl>;
  workspace: WorkspaceService;
  /** Replaces the values of the user's profile. */
  redact(text: string): string;
  /** What the user has answered in confidence. */
  privateAnswers: InteractionService['privateAnswers'];
  /** Of each label in the user's profile, the value. */
  profile(): Record<string, unknown>;
  /** What the program has made for the user, without names or paths. */
  generatedFiles(): Promise<unknown[]>;
}

interface RunIdentity {
  appId: string;
  runId: string;
  requestKey: string;
  signal: AbortSignal;
}

/** The tools that only the chat has, and what each of its runs works with: the pages of its own conversation. */
export class PhoneChat {
  readonly #deps: PhoneChatDeps;
  readonly #records: ChatRecords;
  readonly #scannedForms = new Set<string>();
  readonly #written: WrittenTexts;
  readonly #images = new WorkThread<typeof imageJobs>('step image', IMAGE_THREAD);

  constructor(deps: PhoneChatDeps) {
    this.#deps = deps;
    this.#records = new ChatRecords(deps);
    this.#written = new WrittenTexts({
      userTexts: (conversationId) => deps.chat.current?.userTexts(conversationId) ?? [],
      redactText: this.privacy().redactText,
    });
  }

  tools(): Map<string, HostTool> {
    const files = chatRead(
      'list_files',
      'files.list',
      'List the resumes and cover letters that Zivra made: the job id and the file kinds. No paths or file names.',
      async () => ({ files: await this.#deps.generatedFiles() }),
    );
    const tools = [
      ...this.#records.tools().values(),
      ...chatTools(APP_CONTROL_TOOLS, CONTROL_ACTIONS),
      ...chatTools([...APP_CONTROL_TOOLS, ...FILL_TOOLS], BROWSER_ACTIONS, (tool) => this.#driving(tool)),
      files,
    ];
    return new Map(tools.map((it) => [it.tool.name, it]));
  }

  /** A call beside another could type a value into the page while its picture is taken. */
  sequentialTools(appId: string): boolean {
    return appId === CHAT_APP_ID;
  }

  runResources({ appId, runId, requestKey, signal }: RunIdentity): RunResource[] {
    if (appId !== CHAT_APP_ID) return [];
    const conversationId = this.#deps.chat.current?.conversationOfRequest(requestKey);
    if (!conversationId) {
      log.warn(`chat run has no conversation (run=${runId})`); // it must not get the workspace of another
      return [];
    }
    const workspaceKey = chatWorkspaceKey(conversationId);
    const browser = new PhoneChatBrowser(workspaceKey, this.#deps);
    const { fill, privacy, whenUnmasked } = createTabFillRun({
      source: browser,
      profile: this.#deps.profile(),
      answers: this.#deps.privateAnswers,
      signal,
      scannedForms: this.#scannedForms,
    });
    const phoneChat: ChatRun = { runId, workspaceKey, browser, privacy };
    return [
      this.#deps.appControl.runRequest(workspaceKey, this.privacy(), signal, runId),
      {
        key: `phone-chat-fill:${runId}`,
        exclusive: false,
        context: {
          fill,
          fillPrivacy: privacy,
          phoneChat,
          noteCall: (toolName: string) => {
            browser.noteCall();
            fill.agreed.forget();
            if (!FILL_TOOLS.some(({ name }) => name === toolName)) return undefined;
            return {
              address: browser.addressOfCall(),
              isShown: () => browser.isPageOfCall(),
              describe: async () => (toolName === 'submit' ? fill.agreed.describe(fill) : {}),
            };
          },
          ...this.#written.context(conversationId),
        },
        async dispose() {
          await endsWithin(UNMASK_MS, whenUnmasked()); // or the boxes would stay on the user's page
          await browser.close();
        },
      },
    ];
  }

  /** For tools that answer with texts only. */
  privacy(): RunPrivacy {
    return {
      redactText: (text) => redactJsonText(text, this.#deps.redact),
      scrubDetails: (value) => value,
      maskImage: () => Promise.reject(new Error('No image masking in this run')),
    };
  }

  /**
   * Keeps a picture of the run's page beside the tool call, unless that is cancelled or the answer has its share. Never
   * fails.
   */
  async capture({ runId, privacy }: ChatRun, callId: string, cancelled?: AbortSignal): Promise<void> {
    const chat = this.#deps.chat.current;
    if (!chat) return;
    const limit = new AbortController();
    const late = new Error('The step image capture timed out.');
    const timer = setTimeout(() => limit.abort(late), CAPTURE_MS);
    const signal = cancelled ? AbortSignal.any([limit.signal, cancelled]) : limit.signal;
    try {
      if (!chat.hasRoomForImage(runId)) return; // the user would wait for nothing
      const png = await untilAborted(signal, () => privacy.maskImage(''));
      const image = await this.#images.run('encode', png, signal);
      if (image) chat.addImage({ runId, callId, ...image });
    } catch (error) {
      const isLate = limit.signal.aborted;
      const code = isLate ? 'timeout' : error instanceof PageChangedError ? 'changed' : 'failed';
      log.debug(`step image not kept (${code})`); // the message may hold text of the page
    } finally {
      clearTimeout(timer);
    }
  }

  /** The tool, which first takes the chat's page for its run, and shows afterwards what it has changed. */
  #driving(tool: ModelTool): ModelTool {
    const { name, label, description, parameters } = tool;
    return {
      ...{ name, label, description, parameters },
      execute: async (callId, params, onUpdate, context, invocation, options) => {
        assertChat(context.appId);
        const run = claimBrowser(context);
        run.browser.guard();
        const isShown = CAPTURE_AFTER.includes(name);
        if (isShown) this.#images.prepare();
        const { abortSignal } = options;
        const act = () => tool.execute(callId, params, onUpdate, context, invocation, options);
        const result = await (abortSignal ? untilAborted(abortSignal, act) : act()); // the page may load for long, or hang
        if (isShown) await this.capture(run, callId, abortSignal);
        // Only now, as a site answers a click later than the page, and the picture has taken its time.
        const notes = run.browser.takeDownloads().map((it) => run.privacy.redactText(aboutDownload(it)));
        if (run.browser.takeRefusal()) notes.push(KEPT_FROM_LOCAL);
        if (notes.length === 0) return result;
        return { ...result, content: [...result.content, ...notes.map((text) => ({ type: 'text' as const, text }))] };
      },
    };
  }
}

function aboutDownload({ name, state }: Download): string {
  const file = name ? `The file ${JSON.stringify(name)}` : 'A file from this site';
  if (state === 'saved') return `${file} was saved in the user's Downloads folder.`;
  if (state === 'saving') return `${file} is being saved in the user's Downloads folder, which is not finished yet.`;
  if (state === 'failed') return `${file} was not saved.`;
  return `${file} is not saved yet: it waits until the user looks at this page on their computer, where they may have to allow it. Tell them so.`;
}

/** Those of the tools that an action names, for the chat alone. */
function chatTools(
  tools: readonly ModelTool[],
  actions: readonly ConnectorAction[],
  wrap = (tool: ModelTool) => tool,
): HostTool[] {
  return tools.flatMap((tool) => {
    const action = actions.find(({ tools }) => tools.includes(tool.name));
    return action ? [{ appId: CHAT_APP_ID, actions: [action.id], tool: wrap(tool) }] : [];
  });
}

/** Until the run ends no other run drives the pages of its chat. */
function claimBrowser(context: ToolContext): ChatRun {
  const run = chatRunOf(context);
  if (!context.claimResource || !run) throw new Error('This run cannot claim the Chat browser.');
  try {
    context.claimResource({ key: `chat-browser:${run.workspaceKey}` });
    return run;
  } catch (error) {
    if (!(error instanceof ResourceBusyError)) throw error;
    throw new Error("This chat's browser is busy with another run.", { cause: error });
  }
}
