/*
 * Answers fixed chat texts with scripted tool calls in place of a model. `phoneChatStep` tries the
 * website commands and then the table of turns, while `platformStep` has one text of its own. A
 * match hands a generator to `playTurn`: it yields a tool request, is resumed with the result and
 * returns the reply. The generators share no variables between turns, so one that builds on an
 * earlier turn, such as opening the app's preview, depends on what that turn left in the virtual
 * files.
 */
import { randomUUID } from 'node:crypto';
import type { Context } from '@earendil-works/pi-ai';
import type { UserProfile } from '../../shared/sdk/index.ts';
import { lastUserMessage } from './last-user-message.ts';
import {
  playTurn,
  type Result,
  type Script,
  type ScriptedTurn,
  type StepAnswer,
  type ToolRequest,
} from './scripted-turns.ts';
import { installedRevision, makeFolder, revisionOf, write } from './tool-requests.ts';
import { websiteCommandStep } from './website-steps.ts';

const UI_URL = 'http://127.0.0.1:4174';
const SEED_NAME = 'Avery Lindgrove';
/**
 * Written by the turn that creates the app; those that preview, load or update it expect it to be
 * there.
 */
const HELLO_APP = '/apps/hello-app';
const SHELL_NOTE = '/apps/chat-shell-note.md';
const REFERENCE_NOTE = '/references/chat-note.md';

/** Asks a private question, then saves a field of the profile; goes on when the question stays open. */
const PLATFORM_TEXT = 'Ask a question and save a profile note.';

export function platformStep(context: Context): StepAnswer | null {
  if (lastUserMessage(context).text !== PLATFORM_TEXT) return null;
  return playTurn({ prefix: 'platform', script: profileNote }, context);
}

/**
 * Has no refusal text, so it goes on after a failed question and settles the reply at the end. A
 * denied question still leads to the read and the update, but the reply is then the denied one.
 */
function* profileNote(): Script {
  const saved = 'Platform report complete.';
  const denied = 'Profile save was denied.';
  const label = 'Report text';
  const question = { question: 'What should the report say?', field_label: label, attribute_name: label, pii: true };
  const answer = yield { name: 'ask_user', args: question };
  const read = yield { name: 'profile_get' };
  // A failed read counts as denied. A missing profile does not: after an answered question the
  // reply is still `Platform report complete.`
  if (read.isError || !read.json.profile) return answer.isError || read.isError ? denied : saved;
  const profile: UserProfile = read.json.profile;
  const note = {
    id: 'platform-note',
    profileId: profile.id,
    label: 'Platform note',
    fieldType: 'text',
    value: 'Approved platform test',
    sortOrder: 900,
  };
  // Drops an earlier copy of the note, so a repeated turn replaces it: 31 fields become 32 the
  // first time and stay 32 after.
  const fields = [...profile.fields.filter(({ id }) => id !== note.id), note];
  const update = yield {
    name: 'profile_update',
    args: { profile: { ...profile, fields }, expectedVersion: profile.version, requestKey: randomUUID() },
  };
  return answer.isError || update.isError ? denied : saved;
}

/** Answers the texts that drive one tool after the other through the real access checks; any other text gives null. */
export function phoneChatStep(context: Context): StepAnswer | null {
  const websiteStep = websiteCommandStep(context);
  if (websiteStep) return websiteStep;
  const { text } = lastUserMessage(context);
  for (const [trigger, refusal, script] of TURNS) {
    // A fixed text has to match in full and catches nothing, so its script gets an empty text. A
    // pattern passes on its group: `Read the partial file card.` gives `partial`.
    const match = typeof trigger === 'string' ? trigger === text && [text] : trigger.exec(text);
    if (!match) continue;
    // The script is wrapped so that `playTurn` can start it itself. With a refusal text a failed
    // call ends the turn, so the scripts of the table read results without checking `isError`.
    const turn: ScriptedTurn = { prefix: 'phone-chat', refusal, script: () => script(match[1] ?? '') };
    return playTurn(turn, context);
  }
  return null;
}

/**
 * Passes on the tool's own words, as in `Failed: denied`; `say` ignores them and gives a fixed
 * reply.
 */
const failed = ({ text }: Result) => `Failed: ${text}`;
const say = (text: string) => () => text;

/** A script gets what the trigger's group caught. */
type Turn = [trigger: string | RegExp, refusal: (failure: Result) => string, script: (caught: string) => Script];

/**
 * The first entry that matches wins. The patterns are anchored at both ends, so a message that
 * merely contains such a sentence is not taken.
 */
const TURNS: Turn[] = [
  ['Cite the recorded chair price.', say('Price read was refused.'), () => citePrice('$149.99')],
  ['Cite an unrecorded chair price.', say('Price read was refused.'), () => citePrice('$999.99')],
  ['Send the phone file.', say('Phone file request was refused.'), sendPhoneFile],
  [
    'Read the Profile card.',
    say('Profile read was refused.'),
    function* () {
      yield { name: 'profile_get' };
      return 'Read the recorded Profile.';
    },
  ],
  [/^Read the (whole|partial|binary|empty) file card\.$/, say('File read was refused.'), readFileCard],
  ['Record the chat plan.', failed, () => recordPlan('Read the source', false)],
  ['Finish the chat plan.', failed, () => recordPlan('Read the source', true)],
  ['Record the private chat plan.', failed, () => recordPlan(`Review ${SEED_NAME}`, false)],
  [/^Search the web for (.*)\.$/s, say('Web search was refused.'), searchWeb],
  ['Run the mini app progress check.', failed, () => startProgressCheck('progress')],
  ['Complete the mini app progress check.', failed, () => startProgressCheck('progress-done')],
  [
    'Create the chat shell note.',
    failed,
    function* () {
      yield write(SHELL_NOTE, 'Created by Chat');
      return 'Created the chat shell note.';
    },
  ],
  [
    'Change the chat shell note.',
    failed,
    function* () {
      const { json } = yield { name: 'fs_read', args: { path: SHELL_NOTE } };
      // The revision just read goes with the write, which ties the change to the content it
      // replaces. The turn that creates the note sends none.
      yield write(SHELL_NOTE, 'Changed by Chat', json.entry.revision);
      return 'Changed the chat shell note.';
    },
  ],
  [
    'Read the mini app development skill and SDK guide.',
    say('The development guide read was refused.'),
    readDevelopmentGuides,
  ],
  ['Create a virtual mini app.', failed, createApp],
  [
    'Open the virtual app preview in Chat.',
    failed,
    function* () {
      yield* openPreview();
      return 'Opened the app preview in Chat.';
    },
  ],
  [
    'Open and capture the virtual app preview.',
    failed,
    function* () {
      yield* openPreview();
      yield { name: 'screenshot' };
      return 'Captured the app preview.';
    },
  ],
  ['Update the virtual mini app.', say('App update was refused.'), updateApp],
  [
    'Load the virtual mini app.',
    say('App load was refused.'),
    function* () {
      yield { name: 'apps_load', args: { path: HELLO_APP, expectedRevision: yield* revisionOf(HELLO_APP) } };
      return 'Loaded Hello App.';
    },
  ],
  [
    'Save a virtual reference note.',
    say('Virtual file write was refused.'),
    () => saveNote(REFERENCE_NOTE, 'Saved virtual reference note.'),
  ],
  [
    'Save a virtual app source.',
    say('Virtual file write was refused.'),
    () => saveNote('/apps/chat-note.js', 'Saved virtual app source.'),
  ],
  [
    'Read my virtual reference note.',
    say('Virtual file could not be read.'),
    function* () {
      const { json } = yield { name: 'fs_read', args: { path: REFERENCE_NOTE } };
      return json.content;
    },
  ],
  ['Show the first Shopping item on the desktop.', failed, showShoppingItem],
  [
    /^Open (\S+) and read the form\.$/,
    failed,
    function* (url) {
      yield { name: 'open_page', args: { url } };
      const { json } = yield { name: 'scan_form' };
      return `Read the form: ${json.fields.length} fields.`;
    },
  ],
  [/^Open (\S+) and keep reading it\.$/, failed, keepReading],
];

/** So that the agent uses the page for a while, or until the user stops it. */
function* keepReading(url: string): Script {
  yield { name: 'open_page', args: { url } };
  for (let scans = 0; scans < 59; scans++) yield { name: 'scan_form' };
  return 'Done reading.';
}

function* citePrice(price: string): Script {
  const url = new URL('/fixtures/chat-citation.html', process.env.ZIVRA_UI_URL ?? UI_URL).href;
  yield { name: 'browser_inspect', args: { url } };
  // The price is both answer and quote, so a price that the page does not hold leads to a quote
  // that is not on it.
  yield { name: 'cite_sources', args: { citations: [{ answer: price, sourceUrl: url, quote: price }] } };
  return `The chair costs **${price}**.`;
}

function* sendPhoneFile(): Script {
  const path = '/apps/phone-file.md';
  // `yield*` plays the requests of the helper within this turn and gives the revision it returns.
  const expectedRevision = yield* revisionOf(path);
  yield { name: 'send_file_to_phone', args: { path, expectedRevision, requestKey: randomUUID() } };
  return 'Prepared the phone file request.';
}

function* readFileCard(kind: string): Script {
  const path = kind === 'empty' ? '/apps/card-empty.txt' : '/apps/card-read.txt';
  // `partial` asks for a length of 11 and `binary` for base64; `whole` and `empty` add nothing and
  // differ in the path.
  const part = kind === 'partial' ? { length: 11 } : kind === 'binary' ? { encoding: 'base64' } : {};
  yield { name: 'fs_read', args: { path, ...part } };
  return 'Read the recorded file.';
}

function* recordPlan(firstStep: string, finished: boolean): Script {
  // The first step is completed in both cases; `finished` moves the other two from in progress and
  // pending to completed.
  const plan = [
    { step: firstStep, status: 'completed' },
    { step: 'Compare the values', status: finished ? 'completed' : 'in_progress' },
    { step: 'Save the note', status: finished ? 'completed' : 'pending' },
  ];
  yield { name: 'update_plan', args: { explanation: 'Use the recorded source to make and check the note.', plan } };
  return 'Recorded the chat plan.';
}

function* searchWeb(query: string): Script {
  const { json } = yield { name: 'web_search', args: { query, limit: 5 } };
  // An incomplete search still counts its results; another state, such as `login_required`, is
  // named in the reply.
  const readable = json.state === 'ok' || json.state === 'incomplete';
  return readable ? `Found ${json.results.length} web results.` : `Web search: ${json.state}.`;
}

function* startProgressCheck(script: string): Script {
  const appId = 'platform-test';
  const definitionRevision = yield* installedRevision(appId);
  // The run is started at the installed revision and not waited for, so the reply says started,
  // not done.
  yield { name: 'scripts_run', args: { appId, definitionRevision, script, input: {}, requestKey: randomUUID() } };
  return 'Started the mini app progress check.';
}

function* readDevelopmentGuides(): Script {
  const skill = yield { name: 'fs_read', args: { path: '/skills/develop-mini-app/SKILL.md' } };
  const sdk = yield { name: 'fs_read', args: { path: '/references/developers/sdk.md' } };
  // Looks for a phrase from each guide, so that a read which succeeds with other content is
  // noticed.
  const complete = skill.json.content.includes('apps_preview') && sdk.json.content.includes('client.cap.call');
  return complete ? 'Read the mini app skill and SDK guide from VFS.' : 'The development guide content was missing.';
}

function* createApp(): Script {
  const { json } = yield { name: 'apps_describe' };
  yield makeFolder(HELLO_APP);
  // Takes the first two starter files. The folder is made before them, and the revision below is
  // read after them, so the preview covers both.
  for (const { key, content } of json.starter.slice(0, 2)) yield write(`${HELLO_APP}/${key}`, content);
  yield { name: 'apps_preview', args: { path: HELLO_APP, expectedRevision: yield* revisionOf(HELLO_APP) } };
  return 'App source is ready to preview in Apps.';
}

function* openPreview(): Generator<ToolRequest, void, Result> {
  const args = { path: HELLO_APP, view: 'main', expectedRevision: yield* revisionOf(HELLO_APP) };
  yield { name: 'apps_open_preview', args };
}

function* updateApp(): Script {
  // Used for preview and update alike, so the revision to be installed is the one that was
  // previewed. The preview also tells the app's id and the installed revision that the update
  // expects.
  const source = { path: HELLO_APP, expectedRevision: yield* revisionOf(HELLO_APP) };
  const { json } = yield { name: 'apps_preview', args: source };
  const { id: appId, installedRevision: expectedInstalledRevision } = json;
  yield { name: 'apps_update', args: { appId, ...source, expectedInstalledRevision } };
  return 'Updated Hello App.';
}

function* saveNote(path: string, saved: string): Script {
  const { json } = yield write(path, 'Hello virtual disk.');
  // A write that meets a conflict is a result with another state, not a failed call, so it is told
  // apart here.
  return json.state === 'ok' ? saved : 'Virtual file changed.';
}

function* showShoppingItem(): Script {
  const items = { app: 'shopping-demo', collection: 'items' };
  const { json } = yield { name: 'records_list', args: { ...items, limit: 1 } };
  const [first] = json.records;
  // An empty collection ends the turn before anything is attached.
  if (!first) return 'No Shopping item.';
  yield { name: 'attach_record', args: { ...items, id: first.id } };
  return 'Shown on the desktop.';
}
