/*
 * Wires agent runs, scripts and the chat into one working whole. A run takes its tools from
 * layers: the app tools are wrapped for text, attachments, shown paths, records and previews, then
 * joined with those of the phone chat. Several parts need each other, so they meet in holders that
 * are filled later: `lateChat` here, `runs.harness` and `runs.script` for live runs. The execution
 * must exist before the scripts and the chat, which both take it. The returned object offers two
 * ways to end: one clears sessions, the other only closes.
 */
import { join } from 'node:path';
import { buildBrowserBridge, type InstalledBrowser } from '../../capabilities/browser/index.ts';
import { listGeneratedFiles, soleFiles } from '../../capabilities/documents/index.ts';
import { AppExecutionService, executionEntries } from '../../capabilities/harness/index.ts';
import { PROFILE_CONNECTION } from '../../capabilities/profile/index.ts';
import { CHAT_APP_ID, type ChatService } from '../../platform/chat/index.ts';
import type { DesktopDispatcher } from '../../platform/ingress/ipc/index.ts';
import { interactionEntries } from '../../platform/interactions/index.ts';
import type { VirtualFileSystem } from '../../platform/vfs/index.ts';
import type { ChromeViewHost } from '../../platform/window/index.ts';
import type { Late } from '../../shared/late.ts';
import { runAll } from '../../shared/run-all.ts';
import { chatEntries } from '../chat/chat-entries.ts';
import { chatFileEntries } from '../chat/file-entries.ts';
import { ChatFileSender } from '../chat/file-sender.ts';
import { installImageCheck } from '../chat/image-check.ts';
import { installChat } from '../chat/install-chat.ts';
import { AttachedDocuments } from '../chat-tools/attached-documents.ts';
import { withAttachedReads } from '../chat-tools/attached-reads.ts';
import type { ChatAppPreviews } from '../chat-tools/chat-app-previews.ts';
import { appTools } from '../chat-tools/host-tool-set.ts';
import { withPreviews } from '../chat-tools/open-preview-tool.ts';
import { PhoneChat, type PhoneChatDeps } from '../chat-tools/phone-chat/phone-chat.ts';
import { withShownRecords } from '../chat-tools/phone-chat/shown-records.ts';
import { sendFileTool } from '../chat-tools/send-file-tool.ts';
import { type AppRuns, ShellReadSlot } from '../chat-tools/shell-read-slot.ts';
import { withShownPaths } from '../chat-tools/shown-paths.ts';
import { withTextReads } from '../chat-tools/text-reads.ts';
import { withTextWrites } from '../chat-tools/text-writes.ts';
import { withWholeSnippets } from '../chat-tools/whole-snippets.ts';
import { profileRecord } from '../personal/profile-record.ts';
import type { Program } from '../start/program.ts';
import { installScripts } from './install-scripts.ts';

type ExecutionDeps = ConstructorParameters<typeof AppExecutionService>[0];

export interface AgentsDeps
  extends Pick<ExecutionDeps, 'access' | 'interactions' | 'redactor'>,
    Pick<PhoneChatDeps, 'appControl' | 'collections' | 'userControl' | 'workspace'> {
  host: ChromeViewHost;
  harness: ExecutionDeps['runtime'];
  dispatcher: DesktopDispatcher;
  browser: InstalledBrowser;
  files: VirtualFileSystem;
  runs: AppRuns;
  previews: Late<ChatAppPreviews>;
}

/** Lets apps run agents with the tools of the program, and scripts, and makes the chat, which is one of these apps. */
export function installAgents(
  program: Program,
  {
    host,
    access,
    interactions,
    redactor,
    harness,
    dispatcher,
    browser,
    workspace,
    files,
    runs,
    previews,
    ...deps
  }: AgentsDeps,
) {
  const { composition, databases, entries, shell, remoteAccess } = program;
  // Hides profile values alone; the wider `redact` below starts from this result and then hides
  // the private answers too.
  const redactProfile = (text: string) => redactor.redact(text);
  /** As for a model, which sees no private answer either. */
  const redact = (text: string) => interactions.redact(redactProfile(text));
  // Breaks a circle: the chat needs the execution, the execution needs the tools, and some tools
  // need the chat. It stays empty until `installChat` has returned, so whoever holds it must read
  // `current` at the time of use.
  const lateChat: Late<ChatService> = {};
  // With `||`, an empty environment variable counts as unset and the folder under the user data is
  // used.
  const generatedRoot = process.env.ZIVRA_GENERATED_ROOT || join(shell.app.folders.userData, 'generated');
  const documents = new AttachedDocuments({
    ...{ chat: lateChat, dispatcher, files },
    folder: join(shell.app.folders.userData, 'attached'),
  });
  const phoneChat = new PhoneChat({
    ...deps,
    access,
    workspace,
    chat: lateChat,
    redact,
    tabs: browser.tabs,
    buildBridge: (page) => buildBrowserBridge({ page, holds: browser.holds }),
    privateAnswers: () => interactions.privateAnswers(),
    // On equal keys the fields from `soleFiles` replace those of the profile record, because they
    // are spread last. Both are read anew at each call.
    profile: () => ({ ...profileRecord(databases.zivra), ...soleFiles(generatedRoot) }),
    generatedFiles: () => listGeneratedFiles(generatedRoot),
    // Gives undefined while `previews` has not been filled.
    preview: (key, resourceId) => previews.current?.contents(key, resourceId),
  });
  const reads = new ShellReadSlot(access, runs);
  const isTestMode = composition.appTesting() !== null;
  // Outside test mode this is an empty object, so the environment variable has no effect there and
  // local pages are not allowed by it.
  const testPages = () =>
    isTestMode ? { webSearchUrl: process.env.ZIVRA_TEST_WEB_SEARCH_URL, allowLocalPages: true } : {};
  const fileSender = new ChatFileSender({
    ...{ db: databases.chat, files, access, dispatcher, remoteAccess },
    redact: redactProfile,
  });
  const phoneFileTool = sendFileTool(fileSender);
  // The wrappers apply from the inside out: text reads, text writes, whole snippets, then attached
  // reads. A Map keeps the last entry for a name, so a wrapped tool would replace the phone file
  // tool if both had the same name.
  const fileTools = () => {
    const plain = appTools(entries.cap, dispatcher, reads, testPages());
    const whole = withWholeSnippets(withTextWrites(withTextReads(plain, files), files), files, redact);
    return new Map([[phoneFileTool.tool.name, phoneFileTool], ...withAttachedReads(whole, lateChat, files)]);
  };
  const shownRecords = { access, collections: deps.collections, redact };
  // A function, not a finished map: the tools are put together when the execution asks for them.
  // The phone chat's tools come last and so win over earlier ones of the same name.
  const tools = () =>
    new Map([
      ...withPreviews(withShownRecords(withShownPaths(fileTools(), files, redact), shownRecords), previews),
      ...documents.lentTo(phoneChat.tools()),
    ]);
  const execution = new AppExecutionService({
    interactions,
    db: databases.chat,
    access,
    runtime: harness,
    redactor,
    tools,
    runResources: (run) => phoneChat.runResources(run),
    sequentialTools: (appId) => phoneChat.sequentialTools(appId),
    // The chat never hides the profile. For another app, anything but a plain 'allow' for
    // `profile.read` hides it, so an undecided permission counts like a refusal.
    hidesProfile: (appId) =>
      appId !== CHAT_APP_ID && access.check(appId, PROFILE_CONNECTION.id, 'profile.read') !== 'allow',
    currentProfileOnContinue: (appId) => appId === CHAT_APP_ID,
    // The slot for scripts is filled by `installScripts`, further down. Until then a parent counts
    // as not live, so a child is not taken to belong to a running script.
    parentLive: (appId, runId) => runs.script.current?.live(appId, runId) ?? false,
    // An unknown deadline becomes the present moment, which means no time is left, rather than
    // time without limit.
    parentDeadline: (appId, runId) => runs.script.current?.deadline(appId, runId) ?? Date.now(),
    parentChanged: (appId, runId) => runs.script.current?.childrenChanged(appId, runId),
  });
  // The interaction service from `installHarness` asks this slot whether an agent's run is live,
  // and takes it as not live while the slot is empty.
  runs.harness.current = execution;
  // Comes after the execution, because scripts start their children through it. In return this
  // call fills `runs.script`, which the three parent callbacks above read.
  const { scripts, sandbox, scriptCapabilities } = installScripts(program, {
    host,
    access,
    dispatcher,
    interactions,
    redactor,
    execution,
    runs,
  });
  const { service: imageCheck, forMessage: imagesOf } = installImageCheck(files, { redact }, entries.platform);
  const chat = installChat({ execution, db: databases.chat, imagesOf });
  // From here on the phone chat and the tools that were given `lateChat` can reach the chat.
  lateChat.current = chat;
  entries.platform.register([
    ...interactionEntries(interactions),
    ...chatEntries(chat, workspace),
    ...chatFileEntries(fileSender, chat),
  ]);
  entries.cap.register(executionEntries(execution));
  return {
    scripts,
    sandbox,
    scriptCapabilities,
    execution,
    chat,
    fileTransfers: fileSender.transfers,
    imageCheck,
    /** Ends every run and deletes its sessions. */
    clearSessions: () =>
      runAll([
        () => interactions.close(),
        () => execution.discardAll(),
        () => harness.discardAll(),
        () => documents.clear(),
      ]),
    // Unlike `clearSessions`, this discards neither the execution's nor the harness's sessions, so
    // it suits an ordinary end of the program. Scripts and chat are listed before the execution
    // they use. The attached documents are cleared both ways.
    close: () =>
      runAll([
        () => scripts.close(),
        () => chat.close(),
        () => execution.close(),
        () => interactions.close(),
        () => sandbox.close(),
        () => documents.clear(),
      ]),
  };
}
