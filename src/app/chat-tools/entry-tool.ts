import type { Confirm, DesktopDispatcher } from '../../platform/ingress/ipc/index.ts';
import type { Entry } from '../../platform/registry/index.ts';
import { callRequestKey, type ModelTool, type ToolContext } from '../../platform/tool-base/index.ts';
import type { WebsiteRecipe } from '../../shared/sdk/index.ts';
import { isWebUrlAllowed } from '../../shared/web/web-url.ts';
import { withHiddenAnswers } from '../personal/hidden-answers.ts';
import { jsonResult } from './json-result.ts';
import { type InspectedPage, withWholeLines } from './whole-lines.ts';

/** Entries that a run calls as itself. Every other one it calls as the user interface would for its app. */
const CALLED_AS_RUN =
  /^(web\.fetch|web\.feed|resources\.list|clock\.now|notifications\.show|browser\.(openSession|cdp|events|closeSession)|(clipboard|gmail|drive|docs|calendar|health)\..+)$/;

/** Entries whose work may go on after the call was given up, unless its caller is gone too. */
const ENDS_WITH_CALL = ['web.fetch', 'web.feed', 'resources.list'];

/** Where an entry goes that reads a website. A recipe stays on its origin. */
const WEBSITES: Readonly<Record<string, (args: never) => string>> = {
  'browser.inspect': ({ url }: { url: string }) => url,
  'browser.extract': ({ recipe }: { recipe: WebsiteRecipe }) => recipe.origin,
  'browser.workflow': ({ recipe }: { recipe: WebsiteRecipe }) => recipe.origin,
};

/**
 * Lets a model call a capability entry, under the same access control as every other caller. Unlike an app, whose author
 * chose its addresses, the model opens no local page: a website could have sent it there.
 */
export function entryTool(
  { name, args: parameters }: Pick<Entry, 'name' | 'args'>,
  dispatcher: Pick<DesktopDispatcher, 'call'>,
  allowLocal: boolean,
): ModelTool {
  const toolName = name.replace('.', '_');
  return {
    name: toolName,
    label: name,
    description: `Call ${name} with validated arguments and current Access.`,
    parameters,
    async execute(toolCallId, args, _onUpdate, toolContext, _invocation, { abortSignal }) {
      const { appId, interactions, asksFirst } = toolContext;
      if (!appId) throw new Error('This tool has no app context.');
      const website = WEBSITES[name]?.(args as never);
      if (website !== undefined && !isWebUrlAllowed(website, { allowLocal })) {
        throw new Error(`unsupported-url: ${toolName} opens only public http or https pages.`);
      }
      const outcome = await dispatcher.call(
        { bridge: 'cap', appId, name, args: withKeyOfRun(args, toolContext), ...(asksFirst && { asksFirst }) },
        approval(toolCallId, interactions),
        abortSignal,
        callerOf(name, toolContext, abortSignal),
      );
      if (!outcome.ok) throw new Error(outcome.message ?? outcome.code);
      if (name === 'browser.inspect') return jsonResult(withWholeLines(outcome.result as InspectedPage));
      return jsonResult(name.startsWith('profile.') ? withHiddenAnswers(outcome.result) : outcome.result);
    },
  };
}

/**
 * Models make up the same request keys again and again, and would get the result of an earlier run as if it were new.
 * Within one run a repeated key still stands for the same request.
 */
function withKeyOfRun<Args extends { requestKey?: string }>(args: Args, { browserCaller }: ToolContext): Args {
  if (args.requestKey === undefined) return args;
  return { ...args, requestKey: callRequestKey(browserCaller?.runId ?? '', args.requestKey) };
}

/** Nothing stands for the user interface acting for the run's app. */
function callerOf(name: string, { caller, browserCaller }: ToolContext, signal: AbortSignal | undefined) {
  const identity = caller ?? (CALLED_AS_RUN.test(name) ? browserCaller : undefined);
  if (!identity || !ENDS_WITH_CALL.includes(name)) return identity;
  return { ...identity, isLive: () => identity.isLive() && !signal?.aborted };
}

/** Asks the user through the run. `tool`: where not the entry itself is what the user should read of. */
export function approval(
  toolCallId: string,
  interactions: ToolContext['interactions'],
  tool?: { name: string; summary: string },
): Confirm {
  return async ({ name, args, action, actionLabel, connectionId, connectionName }, signal) => {
    const outcome = await interactions?.approve(
      {
        toolCallId,
        name: tool?.name ?? name,
        args,
        actionId: action,
        connectionId,
        actionLabel,
        connectionName,
        summary: tool?.summary ?? `Allow this ${actionLabel.toLowerCase()} operation?`,
      },
      signal,
    );
    return outcome === 'approved';
  };
}
