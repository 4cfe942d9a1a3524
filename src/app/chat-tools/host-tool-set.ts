/*
 * Builds the set of tools that agents can be given, as a map by tool name. Listed names are looked
 * up in the registry, and each usable entry is wrapped as a tool that gets the dispatcher for its
 * calls. Around them stand the report tools, a web search built on the extraction tool, the
 * question to the user and the recent runs. The lookup happens once, while the set is built, so an
 * entry has to be registered before that.
 */
import type { HostTool } from '../../capabilities/harness/index.ts';
import type { DesktopDispatcher } from '../../platform/ingress/ipc/index.ts';
import type { EntryRegistry } from '../../platform/registry/index.ts';
import { askUserTool } from './ask-user-tool.ts';
import { chatRead } from './chat-read.ts';
import { entryTool } from './entry-tool.ts';
import { reportTools } from './report-tools.ts';
import { webSearchTool } from './web-search-tool.ts';

/**
 * Used in the description and in the read, so that what the model is told and the limit passed on
 * stay the same.
 */
const RECENT_RUNS = 20;

/** The capability entries that agents may call. */
const ENTRY_NAMES = [
  'health.status',
  'health.daily',
  'calendar.listCalendars',
  'calendar.listEvents',
  'resources.list',
  'gmail.listMessages',
  'gmail.getMessage',
  'drive.listFiles',
  'docs.getDocument',
  'clock.now',
  'web.fetch',
  'web.feed',
  'clipboard.readText',
  'clipboard.writeText',
  'notifications.show',
  'scripts.catalog',
  'scripts.run',
  'scripts.get',
  'scripts.list',
  'scripts.cancel',
  'schedules.create',
  'schedules.get',
  'schedules.list',
  'schedules.update',
  'schedules.remove',
  'schedules.setEnabled',
  'apps.describe',
  'apps.preview',
  'apps.load',
  'apps.update',
  'browser.inspect',
  'browser.extract',
  'browser.workflow',
  'browser.openSession',
  'browser.cdp',
  'browser.events',
  'browser.closeSession',
  'profile.get',
  'profile.ensure',
  'profile.update',
  'database.get',
  'database.list',
  'database.put',
  'database.delete',
  'fs.stat',
  'fs.search',
  'fs.list',
  'fs.read',
  'fs.write',
  'fs.mkdir',
  'fs.rename',
  'fs.remove',
];

/** The tools that the profiles of apps select by name, the chat's included. */
export function appTools(
  registry: Pick<EntryRegistry, 'get'>,
  dispatcher: Pick<DesktopDispatcher, 'call'>,
  reads: { recentRuns(limit: number): unknown[] },
  { webSearchUrl, allowLocalPages = false }: { webSearchUrl?: string | undefined; allowLocalPages?: boolean } = {},
): Map<string, HostTool> {
  const ofEntries = entryTools(registry, dispatcher, allowLocalPages);
  // The web search needs this tool, so without the entry `browser.extract` the set has no search.
  const extract = ofEntries.find((it) => it.tool.name === 'browser_extract');
  const tools = [
    ...reportTools,
    ...ofEntries,
    ...(extract ? [webSearchTool(extract.tool, webSearchUrl)] : []),
    { actions: [], tool: askUserTool },
    chatRead(
      'activity_recent',
      'zivra.read_activity',
      `List the ${RECENT_RUNS} most recent script and agent runs of all apps.`,
      () => ({ runs: reads.recentRuns(RECENT_RUNS) }),
    ),
  ];
  return new Map(tools.map((it) => [it.tool.name, it]));
}

function entryTools(
  registry: Pick<EntryRegistry, 'get'>,
  dispatcher: Pick<DesktopDispatcher, 'call'>,
  allowLocalPages: boolean,
) {
  return ENTRY_NAMES.flatMap((name): HostTool[] => {
    const entry = registry.get(name);
    if (!entry || entry.kind === 'subscribe') return [];
    // An entry with neither an access action nor an app scope is left out although its name is
    // listed. One with just the app scope becomes a tool with empty `actions`.
    if (!entry.access && !entry.appScoped) return [];
    return [
      { actions: entry.access ? [entry.access.action] : [], tool: entryTool(entry, dispatcher, allowLocalPages) },
    ];
  });
}
