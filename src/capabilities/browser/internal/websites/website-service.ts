import type { AccessService } from '../../../../platform/access/index.ts';
import { callingApp, type EntryCaller, EntryError } from '../../../../platform/registry/index.ts';
import {
  browserContracts,
  type CapEntries,
  type ExtractionResult,
  matchesSchema,
} from '../../../../shared/sdk/index.ts';
import { mayUseBrowser, openAppTab, POLL_MS } from '../app-tab.ts';
import type { TabManager } from '../tab-manager.ts';
import { type PreparedRecipe, prepareWebsiteRecipe, websiteUrl } from './website-recipe.ts';
import { WebsiteVisit } from './website-visit.ts';

const TIMEOUT_MS = 20_000;
const MAX_COMMANDS = 8;

type Args<Name extends keyof CapEntries> = CapEntries[Name]['args'];
type Steps = Args<'browser.workflow'>['steps'];

/** Reads websites for apps, each time in a tab of its own that is gone afterwards. */
export class WebsiteBrowser {
  readonly #tabs: TabManager;
  readonly #access: AccessService;
  readonly #visits = new Set<WebsiteVisit>();

  constructor(tabs: TabManager, access: AccessService) {
    this.#tabs = tabs;
    this.#access = access;
  }

  async inspect(
    { url, scope = 'body', limit = 100 }: Args<'browser.inspect'>,
    caller: EntryCaller,
  ): Promise<CapEntries['browser.inspect']['result']> {
    const { href, origin } = websiteUrl(url);
    return this.#visit(caller, 'browser.read', origin, async (visit) => {
      await visit.goTo(href);
      const answer = await visit.read('inspect', { scope, limit });
      return { ...answer, sourceUrl: visit.url };
    });
  }

  async extract({ recipe, inputs }: Args<'browser.extract'>, caller: EntryCaller): Promise<ExtractionResult> {
    return this.#runRecipe(prepareWebsiteRecipe(recipe, inputs), [], caller, 'browser.read');
  }

  async workflow(args: Args<'browser.workflow'>, caller: EntryCaller): Promise<ExtractionResult> {
    if (!matchesSchema(browserContracts['browser.workflow'].args, args)) {
      throw new EntryError('invalid_args', 'Invalid website workflow.');
    }
    const { recipe, inputs, steps } = args;
    return this.#runRecipe(prepareWebsiteRecipe(recipe, inputs), steps, caller, 'browser.interact');
  }

  /** Stops every command. */
  close(): void {
    for (const visit of this.#visits) visit.stop(new EntryError('unavailable'));
  }

  #runRecipe(prepared: PreparedRecipe, steps: Steps, caller: EntryCaller, action: string): Promise<ExtractionResult> {
    return this.#visit(caller, action, prepared.origin, (visit) => readPages(visit, prepared, steps));
  }

  async #visit<Result>(
    caller: EntryCaller,
    action: string,
    origin: string,
    work: (visit: WebsiteVisit) => Promise<Result>,
  ): Promise<Result> {
    const isAllowed = () => mayUseBrowser(this.#access, caller, action);
    if (!isAllowed()) throw new EntryError('unauthorized');
    if (this.#visits.size >= MAX_COMMANDS) throw new EntryError('rate_limited');

    using opened = new DisposableStack();
    const tab = opened.adopt(openAppTab(this.#tabs, `website:${callingApp(caller)}`), (it) => it.close());
    const visit = new WebsiteVisit(tab, origin, isAllowed);
    this.#visits.add(visit);
    opened.defer(() => this.#visits.delete(visit));
    opened.defer(this.#access.onChange(() => visit.stopUnlessAllowed()));
    opened.adopt(
      setInterval(() => visit.stopUnlessAllowed(), POLL_MS),
      clearInterval,
    );
    const timedOut = new EntryError('unavailable', 'Website command timed out.');
    opened.adopt(
      setTimeout(() => visit.stop(timedOut), TIMEOUT_MS),
      clearTimeout,
    );
    try {
      return await visit.run(work);
    } catch (error) {
      if (error instanceof EntryError) throw error;
      throw new EntryError('unavailable', 'The website command could not read the page.');
    }
  }
}

async function readPages(
  visit: WebsiteVisit,
  { recipe, origin, url }: PreparedRecipe,
  steps: Steps,
): Promise<ExtractionResult> {
  const result: ExtractionResult = {
    state: 'ok',
    rows: [],
    complete: false,
    pages: 0,
    sourceUrl: url.href,
    checkedAt: new Date().toISOString(),
    issues: [],
  };
  const changed = (issues: string[]): ExtractionResult => ({ ...result, state: 'source_changed', rows: [], issues });
  const { rows } = result;
  const read = new Set<string>();

  for (let address = url.href; ; ) {
    if (read.has(address)) return changed(['pagination_loop']);
    read.add(address);
    await visit.goTo(address);
    result.sourceUrl = visit.url;
    if (result.pages === 0) {
      const issue = await takeSteps(visit, steps);
      result.sourceUrl = visit.url;
      if (issue) return changed([issue]);
    }

    const wanted = recipe.limit - rows.length;
    const page = await visit.read('extract', { recipe, limit: wanted }, (it) => it.state === 'ok' && !it.ready);
    result.sourceUrl = visit.url;
    result.pages++;
    if (page.state === 'source_changed') return changed(page.issues);
    if (page.state === 'login_required') return { ...result, state: page.state, rows: [], issues: page.issues };
    rows.push(...page.rows);
    if (page.state === 'empty' || (!page.next && !page.truncated)) {
      const state = rows.length > 0 ? 'ok' : 'empty';
      return { ...result, state, complete: true, checkedAt: new Date().toISOString() };
    }

    const next = page.next && websiteUrl(page.next, origin).href;
    if (!next || page.truncated || rows.length >= recipe.limit || result.pages >= recipe.maxPages) {
      return { ...result, state: 'incomplete', issues: ['limit_reached'] };
    }
    address = next;
  }
}

/** What went wrong, or null. */
async function takeSteps(visit: WebsiteVisit, steps: Steps): Promise<string | null> {
  for (const { selector, ready } of steps) {
    for (const [mode, wanted] of [
      ['click', selector],
      ['wait', ready],
    ] as const) {
      const { state, issue } = await visit.read(mode, { selector: wanted }, (it) => it.state === 'pending');
      if (state !== 'ok') return issue ?? 'workflow_step_failed';
    }
  }
  return null;
}
