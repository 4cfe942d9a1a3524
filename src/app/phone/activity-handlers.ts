/*
 * Answers a phone that lists, watches, inspects or cancels runs, which come from two sources,
 * scripts and harness, and are merged into one shape. Listing and watching share recentRuns, which
 * sorts the runs, cuts them to a page and makes the cursor from the last card. Details and
 * cancelling start from a kind and an id, from which the owning app is looked up first. Answers
 * are held against DATA_BYTES, each in its own way: fewer cards, a refusal, or a shorter output.
 */
import { CHAT_APP_ID } from '../../platform/chat/index.ts';
import { MOBILE_LIMITS, type PhoneEntryTypes, type RemoteHandlers } from '../../platform/ingress/remote/index.ts';
import { EntryError } from '../../platform/registry/index.ts';
import { isActiveRun } from '../../shared/active-run.ts';
import { cut, cutStart } from '../../shared/cut.ts';
import { anyChange } from '../../shared/listeners.ts';
import type { ScalarRecord } from '../../shared/sdk/index.ts';
import { DATA_BYTES, fitting, jsonBytes, shorten } from './fit.ts';
import { calls, shortCalls, streams } from './limits.ts';
import { snapshots } from './snapshots.ts';
import type { RemoteHandlerSources, RunKind } from './sources.ts';

const CHILDREN = 100;
const NAME_CHARS = 200;
const OUTPUT_CHARS = 32_768;
const { pageItems } = MOBILE_LIMITS;

type ActivityEntries = 'activity.list' | 'activity.watch' | 'activity.get' | 'activity.cancel';
type Page = PhoneEntryTypes['activity.list']['result'];
type Detail = PhoneEntryTypes['activity.get']['result'];
type Card = Detail['run'];

interface Run {
  kind: RunKind;
  id: string;
  appId: string;
  title: string;
  state: string;
  createdAt: number;
  updatedAt: number;
}

/** The runs of scripts and agents, of every app. */
export function activityHandlers(sources: RemoteHandlerSources): Pick<RemoteHandlers, ActivityEntries> {
  const { scripts, harness } = sources;
  // The phone names no app, so it is found here; a run without one ends as not_found before its
  // history is read or anything is cancelled.
  const appOf = ({ kind, id }: { kind: RunKind; id: string }) => {
    const appId = kind === 'script' ? scripts.appOf(id) : harness.appOf(id);
    if (!appId) throw new EntryError('not_found');
    return appId;
  };
  return {
    'activity.list': {
      ...calls(60),
      read: ({ limit = pageItems, ...query }) => recentRuns(sources, { ...query, limit }),
    },
    'activity.watch': {
      ...streams(20, 4),
      open(args, _peer, emit) {
        let revision = 1;
        const listen = anyChange(scripts, harness, harness.interactions);
        return snapshots(
          emit,
          () => ({ runs: recentRuns(sources, { ...args, limit: pageItems }).runs, revision }),
          (changed) =>
            listen(() => {
              // Raised before changed(), so that a snapshot taken in response already carries the
              // new number.
              revision++;
              changed();
            }),
        );
      },
    },
    'activity.get': {
      ...calls(120),
      read: (target) =>
        target.kind === 'script'
          ? scriptDetail(sources, appOf(target), target.id)
          : agentDetail(sources, appOf(target), target.id),
    },
    'activity.cancel': {
      ...shortCalls(30),
      run(target) {
        const appId = appOf(target);
        try {
          return target.kind === 'script' ? scripts.cancel(appId, target.id) : harness.cancel(appId, target.id);
        } catch (error) {
          // appOf ran outside the try, so an unknown run is still not_found; an EntryError thrown
          // by the cancelling itself tells the phone that the run is over.
          if (error instanceof EntryError) return { state: 'already_terminal' };
          throw error;
        }
      },
    },
  };
}

/** For the status: of the newest runs, those that are not over. */
export function runningCount({ scripts, harness }: Pick<RemoteHandlerSources, 'scripts' | 'harness'>): number {
  const runs = [...scripts.recent({ limit: 200 }), ...harness.recent({ limit: 200 })];
  return runs.filter(({ state }) => isActiveRun(state)).length;
}

function recentRuns(
  sources: RemoteHandlerSources,
  { appId, cursor, limit }: { appId?: string | undefined; cursor?: string | undefined; limit: number },
): Page {
  // Each source is asked for one run more than the page holds: with a limit of 20, a 21st run
  // shows that another page exists.
  const query = { ...(appId && { appId }), ...(cursor && { before: position(cursor) }), limit: limit + 1 };
  const runs: Run[] = [
    ...sources.scripts
      .recent(query)
      .map((run) => ({ ...run, kind: 'script' as const, id: run.runId, title: run.script })),
    ...sources.harness.recent(query).map((run) => ({
      ...{ ...run, kind: 'harness' as const, id: run.runId },
      title: agentTitle(sources, run.appId, run.sessionId, run.profile),
    })),
  ];
  // Latest change first. Equal times fall back to the id, the larger first, so that a cursor of
  // time and id marks one place: runs a and b, both at 500, come as b, a.
  runs.sort((a, b) => b.updatedAt - a.updatedAt || (a.id < b.id ? 1 : -1));
  const cards = fitting(
    runs.slice(0, limit).map(cardMaker(sources)),
    DATA_BYTES - 600, // a cursor, a revision
  );
  const last = cards.at(-1);
  // Taken from the last card that stayed, so runs that did not fit come with the next page. With a
  // limit of 2 and runs at 900, 800 and 700, the cursor is a800_ and the second run's id. No
  // cards, no cursor.
  return { runs: cards, nextCursor: last && runs.length > cards.length ? `a${last.updatedAt}_${last.id}` : null };
}

function position(cursor: string): readonly [number, string] {
  // Reads back what recentRuns writes: a800_x1 becomes [800, 'x1'], and any other form is
  // invalid_args.
  const [, time, id] = cursor.match(/^a(\d+)_([A-Za-z0-9-]{1,200})$/) ?? [];
  if (!time || !id) throw new EntryError('invalid_args');
  return [Number(time), id];
}

/** Makes the cards of several runs from one look at what waits. */
function cardMaker({ harness, appName }: RemoteHandlerSources): (run: Run) => Card {
  const pending = harness.interactions.pending();
  return ({ kind, id, appId, title, state, createdAt, updatedAt }) => {
    const own = pending.filter(({ execution }) => execution.kind === kind && execution.runId === id);
    return {
      ...{ kind, id, appId, state, createdAt, updatedAt, active: isActiveRun(state) },
      ...{ appName: cut(appName(appId), NAME_CHARS), title: cut(title, NAME_CHARS) },
      pendingInteractions: Math.min(1_000, own.length),
    };
  };
}

function agentTitle({ chat }: RemoteHandlerSources, appId: string, sessionId: string, profile: string): string {
  if (appId === CHAT_APP_ID) return chat.sessionTitle(sessionId) ?? 'Chat';
  // daily-report becomes "Daily report"; several dashes or underscores in a row become one space.
  const words = profile.replace(/[-_]+/g, ' ').trim();
  return words.charAt(0).toUpperCase() + words.slice(1);
}

function scriptDetail(sources: RemoteHandlerSources, appId: string, id: string): Detail {
  const run = sources.scripts.history(appId, id);
  const detail = {
    run: cardMaker(sources)({ ...run, kind: 'script', id, title: run.script }),
    ...{ result: run.result && carried(run.result), output: null, error: run.error },
    children: run.childRunIds.slice(0, CHILDREN),
  };
  // Unlike an agent's output, a script's result goes whole or not at all.
  if (jsonBytes(detail) > DATA_BYTES) throw new EntryError('unavailable', 'The result is too large for iPhone.');
  return detail;
}

function agentDetail(sources: RemoteHandlerSources, appId: string, id: string): Detail {
  const run = sources.harness.history(appId, id);
  const title = agentTitle(sources, appId, run.sessionId, run.profile);
  const detail = {
    run: cardMaker(sources)({ ...run, kind: 'harness', id, title }),
    result: null,
    output: cutStart(run.output, OUTPUT_CHARS),
    error: run.error && shorten(run.error, NAME_CHARS),
    children: [],
  };
  // The end of an answer tells more than its beginning.
  while (jsonBytes(detail) > DATA_BYTES) {
    // Each pass asks for 80 percent of the present length, from 32,768 to 26,214 and then 20,971,
    // because a character may take several bytes.
    detail.output = cutStart(detail.output, Math.floor(detail.output.length * 0.8));
  }
  return detail;
}

/** The link carries whole numbers and whole characters alone. */
function carried(result: ScalarRecord): ScalarRecord {
  const entries = Object.entries(result).map(([key, value]) => {
    // 0.5 and integers beyond 2^53 - 1 go as text, while 3 and true stay as they are. toWellFormed
    // replaces half a surrogate pair with U+FFFD.
    const isText = typeof value === 'string' || (typeof value === 'number' && !Number.isSafeInteger(value));
    return [key.toWellFormed(), isText ? String(value).toWellFormed() : value];
  });
  return Object.fromEntries(entries);
}
