/*
 * Plays the making and use of a website command as fixed scripts, one for each text of the user.
 * websiteCommandStep picks the script and playTurn replays it up to its next tool call.
 * writeCommand studies a page and writes an app around collect-price.page.js; the other turns
 * install that app, run it and schedule it. The scripts share only the app's id and paths, so the
 * app has to be written before it is loaded, and loaded before it is run or scheduled.
 */
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import type { Context } from '@earendil-works/pi-ai';
import type { WebsiteRecipe } from '../../shared/sdk/index.ts';
import { lastUserMessage } from './last-user-message.ts';
import { playTurn, type Script, type StepAnswer } from './scripted-turns.ts';
import { installedRevision, makeFolder, revisionOf, write } from './tool-requests.ts';

const appId = 'website-price';
const APP = `/apps/${appId}`;
const SKILL = '/skills/product-price';
const COLLECT = new URL('./collect-price.page.js', import.meta.url);

/**
 * Makes every listed property required and allows no others, so a schema has to change together
 * with the code that fills it.
 */
const flatObject = (properties: object) => ({
  type: 'object',
  properties,
  required: Object.keys(properties),
  additionalProperties: false,
});
const input = flatObject({ item: { type: 'string', minLength: 1, maxLength: 100 } });
/**
 * Mirrors what collect returns. The rows travel as JSON text in a string, not as an array.
 */
const result = flatObject({
  state: { type: 'string', maxLength: 40 },
  complete: { type: 'boolean' },
  rowsJson: { type: 'string', maxLength: 60_000 },
});

/**
 * The entry has to be the file name under which writeCommand stores the script, and "collect" is
 * the name by which the run and the schedule start it.
 */
const manifest = {
  formatVersion: 2,
  id: appId,
  name: 'Website Price',
  actions: ['browser.debug'],
  profiles: [],
  views: [],
  collections: [],
  scripts: [{ name: 'collect', entry: 'collect.js', inputSchema: input, resultSchema: result }],
};

const callerSkill = `---
name: product-price
description: Read a product price with the installed website-price command.
---

Call \`scripts_catalog\` with \`appId\` "${appId}" to find the script "collect" and the app's \`revision\`. Start it with \`scripts_run\`: that revision as \`definitionRevision\`, the product as \`item\` of the \`input\`, and a new UUID as \`requestKey\`. Call \`scripts_get\` until the run has ended, then report the title and the price from \`rowsJson\` of its result. If the run failed or a price is missing, say so and never make one up.
`;

/** Answers the texts that make, install, run and schedule a website command; any other text gives null. */
export function websiteCommandStep(context: Context): StepAnswer | null {
  const { text } = lastUserMessage(context);
  // Splits a text about a page into the task, up to and including "for", and the address, which
  // must be http on the loopback host with a port and a closing slash. Other texts leave both
  // undefined and are looked up whole in turns.
  const [, task, page] = /^(.+ for) (http:\/\/127\.0\.0\.1:\d+\/)$/.exec(text) ?? [];
  // The own-property check keeps a text such as "toString" from finding an inherited function.
  // Calling the generator function runs none of its body yet; playTurn does that.
  const script = page ? ofPage[task!]?.(page) : Object.hasOwn(turns, text) && turns[text]!();
  if (!script) return null;
  // Any failed call ends the turn with this reply, and the script is not played again.
  const refusal = () => 'Website command operation failed.';
  return playTurn({ prefix: 'website', refusal, script: () => script }, context);
}

const ofPage: Record<string, (page: string) => Script> = {
  'Create a website command for': writeCommand,
  // The session is still open when the turn ends, as the script asks for no close.
  *'Open a raw browser session for'(page) {
    yield openSession(page);
    return 'Browser session is open.';
  },
  'Check a slow browser session for': checkSlowSession,
};

const turns: Record<string, () => Script> = {
  // Takes two tool calls: revisionOf first yields its own request for the folder, and its answer
  // goes into the load.
  *'Load the website command.'() {
    yield { name: 'apps_load', args: { path: APP, expectedRevision: yield* revisionOf(APP) } };
    return 'Website command is installed.';
  },
  'Run the website command and save its skill.': runCommand,
  *'Schedule the website command.'() {
    const { json } = yield {
      name: 'schedules_create',
      args: {
        appId,
        definitionRevision: yield* installedRevision(appId),
        name: 'Website price check',
        cron: '* * * * *',
        timeZone: 'UTC',
        target: { kind: 'script', script: 'collect', input: { item: 'beta' } },
        requestKey: randomUUID(),
      },
    };
    // A new schedule is expected to be off; turning it on is a turn of its own.
    return json.enabled ? 'Schedule was unexpectedly enabled.' : 'Created a paused website command schedule.';
  },
  *'Enable the website command schedule.'() {
    const list = yield { name: 'schedules_list', args: { appId } };
    const { id } = list.json.schedules.find((it: { appId: string }) => it.appId === appId);
    const { json } = yield { name: 'schedules_get', args: { appId, id } };
    // The version comes from a fresh read of the schedule and goes back as the expected one.
    const { version: expectedVersion } = json.schedule;
    yield { name: 'schedules_setEnabled', args: { appId, id, expectedVersion, enabled: true } };
    return 'Enabled the website command schedule.';
  },
};

/** Looks at the page, tries the recipe, finds the response that holds the price, and writes the app that reads it. */
function* writeCommand(page: string): Script {
  yield { name: 'fs_read', args: { path: '/skills/browser-scraper-author/SKILL.md' } };
  yield { name: 'apps_describe' };
  const inspection = yield { name: 'browser_inspect', args: { url: `${page}?item=alpha` } };
  // Takes the first element with the tag. A missing one throws out of playTurn instead of ending
  // the turn with a reply.
  const selectorOf = (tag: string): string => {
    const element = inspection.json.elements.find((it: { tag: string }) => it.tag === tag);
    if (!element) throw new Error('Expected fixture element was not observed');
    return element.selector;
  };
  // Matches the article only while it carries the attribute, so a selector "article" becomes
  // "article[data-receipt-ready]" and tells the opened receipt from the closed one.
  const ready = `${selectorOf('article')}[data-receipt-ready]`;
  const recipe: WebsiteRecipe = {
    version: 1,
    name: 'productPrice',
    description: 'Observed fixture product offer',
    origin: new URL(page).origin,
    urlTemplate: `${page}?item={item}`,
    inputs: ['item'],
    ready,
    rows: selectorOf('article'),
    fields: [
      { name: 'title', selector: selectorOf('h1'), read: 'text', required: true },
      { name: 'price', selector: selectorOf('span'), read: 'text', required: true },
    ],
    limit: 1,
    maxPages: 1,
  };
  const button = selectorOf('button');
  // The click has to stay first, as the written script clicks the selector of steps[0].
  const steps = [{ action: 'click', selector: button, ready }];
  const alpha = yield { name: 'browser_workflow', args: { recipe, inputs: { item: 'alpha' }, steps } };
  // A second product shows that the recipe follows its input and does not just fit the page that
  // was inspected.
  const beta = yield { name: 'browser_workflow', args: { recipe, inputs: { item: 'beta' }, steps } };
  if (alpha.json.state !== 'ok' || beta.json.state !== 'ok') return 'Website verification failed.';

  const { sessionId } = (yield openSession(page)).json;
  const expression = openReceipt(button, ready);
  // Awaiting the promise holds the call until the receipt is shown, so the events are read after
  // the click has had its effect.
  yield command(sessionId, 'Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true });
  const { events } = (yield { name: 'browser_events', args: { sessionId, limit: 100 } }).json;
  const receipt = receiptIn(events);
  if (!receipt) return 'Receipt network verification failed.';
  const { requestId } = receipt;
  const response = yield command(sessionId, 'Network.getResponseBody', { requestId });
  const { item, title, price } = JSON.parse(response.json.result.body);
  // The session was opened for alpha, so the body has to hold exactly that product. Otherwise no
  // app is written.
  if (item !== 'alpha' || title !== 'Alpha widget' || price !== '$12.30') return 'Receipt body verification failed.';
  yield { name: 'browser_closeSession', args: { sessionId } };

  yield makeFolder(APP);
  yield write(`${APP}/manifest.json`, JSON.stringify(manifest));
  // Only the path is kept, so "/offer?item=alpha" would become "/offer". The script compares
  // origin and path, and the same endpoint then serves every item.
  const endpoint = JSON.stringify(new URL(receipt.response.url).pathname);
  const exported = [`default ${JSON.stringify(recipe)}`, `const steps = ${JSON.stringify(steps)}`];
  // Gives one line with a default export, steps and endpoint, the three names that collect.js
  // imports from the file beside it.
  yield write(`${APP}/recipe.js`, [...exported, `const endpoint = ${endpoint}`].map((it) => `export ${it};`).join(' '));
  yield write(`${APP}/collect.js`, readFileSync(COLLECT, 'utf8'));
  // The revision is read after the last write, so the preview covers all three files.
  yield { name: 'apps_preview', args: { path: APP, expectedRevision: yield* revisionOf(APP) } };
  return 'Website command source is ready.';
}

/** Runs in the page. */
function openReceipt(button: string, ready: string): string {
  // The selectors are quoted as JSON so that their own quotes cannot break the script. It looks up
  // to 50 times with 50 ms between, about 2.5 seconds in all, and then rejects.
  return `(async () => {
    document.querySelector(${JSON.stringify(button)}).click();
    for (let look = 0; look < 50; look++) {
      if (document.querySelector(${JSON.stringify(ready)})) return true;
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
    throw new Error('Receipt did not open');
  })()`;
}

interface NetworkEvent {
  method: string;
  params: { requestId: string; response: { url: string; mimeType: string } };
}

/**
 * Gives the first JSON response, and only once the same request has also finished, because its
 * body is fetched next. Without a JSON response, or while it is still loading, the answer is
 * undefined.
 */
function receiptIn(events: NetworkEvent[]): NetworkEvent['params'] | undefined {
  // The method is tested first, since other events carry no response to look into.
  const isJson = ({ method, params }: NetworkEvent) =>
    method === 'Network.responseReceived' && params.response.mimeType.includes('json');
  const receipt = events.find(isJson)?.params;
  const isFinished = events.some(
    ({ method, params }) => method === 'Network.loadingFinished' && params.requestId === receipt?.requestId,
  );
  return isFinished ? receipt : undefined;
}

function* checkSlowSession(page: string): Script {
  const { json } = yield { ...openSession(page), thinking: 'I will check that the browser session stays open.' };
  const { sessionId } = json;
  const question = { question: 'Continue the browser check?', field_label: 'Browser check', attribute_name: '' };
  // The answer is not used. The question only puts a wait between opening the session and the
  // command that has to work in it afterwards.
  yield { name: 'ask_user', args: { ...question, pii: false } };
  yield command(sessionId, 'Runtime.evaluate', { expression: 'document.title', returnByValue: true });
  yield { name: 'browser_closeSession', args: { sessionId } };
  return 'Raw browser command succeeded after the wait.';
}

function* runCommand(): Script {
  const run = { script: 'collect', input: { item: 'alpha' }, requestKey: randomUUID() };
  const args = { appId, definitionRevision: yield* installedRevision(appId), ...run };
  const { runId } = (yield { name: 'scripts_run', args }).json;
  let seen: { state: string; result: { complete: boolean } | null };
  // Each round is a further model call: playTurn feeds in the earlier answers, and the loop asks
  // again until the state is one of the four final ones. It has no limit and no pause of its own.
  do seen = (yield { name: 'scripts_get', args: { appId, runId } }).json;
  while (!['completed', 'failed', 'cancelled', 'interrupted'].includes(seen.state));
  // A completed run is not enough: its result must also call itself complete, or the skill is not
  // saved.
  if (seen.state !== 'completed' || !seen.result?.complete) return 'Installed command verification failed.';
  yield makeFolder(SKILL);
  yield write(`${SKILL}/SKILL.md`, callerSkill);
  return 'Website command installed, tested, and its skill saved.';
}

/**
 * Opens the page for alpha whatever the script, which the body check in writeCommand relies on.
 */
const openSession = (page: string) => ({ name: 'browser_openSession', args: { url: `${page}?item=alpha` } });

const command = (sessionId: string, method: string, params: object) => ({
  name: 'browser_cdp',
  args: { sessionId, method, params },
});
