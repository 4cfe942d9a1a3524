import type { TObject } from 'typebox';
import Type from 'typebox';
import { type AccessConnection, type AccessService, isAppScope } from '../../../../platform/access/index.ts';
import type { ApprovalOutcome } from '../../../../platform/interactions/index.ts';
import type { ModelTool, ToolContext } from '../../../../platform/tool-base/index.ts';
import { isPlainObject } from '../../../../shared/plain-object.ts';
import type { WorkloadProfile } from '../workload-profile.ts';
import { copyTool } from './copy-tool.ts';
import { sendingSummary } from './sent-values.ts';

interface GateAccess extends Pick<AccessService, 'actionForTool' | 'appName' | 'check' | 'connections'> {
  /** The name of a connection as the model knows it. */
  shownName?(name: string): string;
}
type GatedAction = NonNullable<ReturnType<AccessService['actionForTool']>>;
type Resolution = { connection: AccessConnection; error?: never } | { error: string; connection?: never };

/** Every run can put a question to the user and end its work. */
const ALWAYS_AVAILABLE = ['ask_user', 'done'];

const REFUSALS: Record<Exclude<ApprovalOutcome, 'approved'>, string> = {
  denied: 'Denied by user',
  expired: 'Approval timed out',
  cancelled: 'Approval cancelled',
};

/** Access control in words for the model, since apps and connections can be called by the user's own name or address. */
export function accessForModel(access: GateAccess, redact: (name: string) => string): GateAccess {
  return {
    actionForTool: (toolName) => access.actionForTool(toolName),
    appName: (appId) => redact(access.appName(appId)),
    check: (appId, connectionId, actionId) => access.check(appId, connectionId, actionId),
    connections: (connectorId) => access.connections(connectorId),
    shownName: redact,
  };
}

/** Without the tools whose action is off everywhere. */
export function allowedTools(tools: readonly ModelTool[], appId: string, access: GateAccess): ModelTool[] {
  return tools.filter((tool) => {
    const gated = gatedAction(access, tool.name);
    return !gated || access.connections(gated.connector.id).some(({ id }) => isUsable(access, appId, id, gated));
  });
}

/** The connection of one call. The model may name one; ids are no names. */
export function resolveConnection(access: GateAccess, appId: string, gated: GatedAction, args: unknown): Resolution {
  const connections = callConnections(access, gated);
  const [first] = connections;
  if (first && connections.length === 1) return { connection: first };
  const name = namedConnection(args);
  if (name === undefined) {
    const connection = connections.find((it) => it.isDefault) ?? first;
    return connection ? { connection } : { error: `${gated.connector.name} has no connection` };
  }
  const shown = typeof name === 'string' ? shownName(access, name) : JSON.stringify(name);
  // Shown names on both sides: the call itself arrives here with its real values restored.
  const isNamed = (it: AccessConnection) => shownName(access, it.name).toLowerCase() === shown.toLowerCase();
  const connection = typeof name === 'string' && connections.find(isNamed);
  if (connection) return { connection };
  return { error: `Unknown connection '${shown}'. Use one of: ${usableNames(access, appId, gated).join(', ')}` };
}

/**
 * The hook that the agent toolkit asks before each tool call of one run. It gives nothing when the call may run, else
 * the reason for the model. A call that sends private values asks the user also where it is allowed.
 */
export function accessHook(
  profile: Pick<WorkloadProfile, 'appId'>,
  toolContext: ToolContext,
  access: GateAccess,
  sendsPrivateValues: (toolName: string, args: unknown) => Promise<boolean> = async () => false,
) {
  const { appId } = profile;
  const { interactions } = toolContext;

  return async (
    { toolCallId, toolName, args }: { toolCallId: string; toolName: string; args: unknown },
    { abortSignal }: { readonly abortSignal: AbortSignal | undefined },
  ): Promise<{ block: { reason: string } } | undefined> => {
    const gated = gatedAction(access, toolName);
    if (!gated) return undefined;
    const page = toolContext.noteCall?.(toolName);
    const sends = await sendsPrivateValues(toolName, args);
    const { connection, error } = resolveConnection(access, appId, gated, args);
    if (!connection) return blocked(error);
    const level = access.check(appId, connection.id, gated.action.id);
    if (level === 'allow' && !sends) return undefined;
    if (level === 'off') {
      const alternatives = namedConnection(args) === undefined ? usableNames(access, appId, gated) : [];
      return blocked(offText(access, appId, gated, connection, alternatives));
    }
    if (!interactions) return blocked('This run cannot ask for confirmation');
    // A request about private values shows only what is sent.
    const shown =
      page?.address && !sends ? { ...(args as object), ...(await page.describe?.()), page: page.address } : args;
    const outcome = await interactions.approve(
      {
        toolCallId,
        name: toolName,
        args: shown,
        actionId: gated.action.id,
        connectionId: connection.id,
        actionLabel: gated.action.label,
        connectionName: connection.name,
        summary: sends ? sendingSummary(toolName) : (gated.action.summary ?? ''),
      },
      abortSignal,
    );
    if (outcome !== 'approved') return blocked(REFUSALS[outcome]);
    if (abortSignal?.aborted) return blocked(REFUSALS.cancelled);
    if (page?.isShown() === false) return blocked('another page is shown now');
    const isUnchanged =
      resolveConnection(access, appId, gated, args).connection?.id === connection.id &&
      isUsable(access, appId, connection.id, gated);
    return isUnchanged ? undefined : blocked('Access changed during approval');
  };
}

/** Lets the model choose where there are several connections, and hands each call the one that it uses. */
export function bindConnections(tools: readonly ModelTool[], appId: string, access: GateAccess): ModelTool[] {
  return tools.map((tool) => {
    const gated = gatedAction(access, tool.name);
    if (!gated) return tool;
    const bound = bindConnection(tool, gated, appId, access);
    return copyTool(bound, { prepareArguments: (raw) => knownArguments(bound, raw) });
  });
}

function bindConnection(tool: ModelTool, gated: GatedAction, appId: string, access: GateAccess): ModelTool {
  const isMany = access.connections(gated.connector.id).length > 1;
  const execute = connectionExecute(tool, gated, appId, access, isMany);
  if (!isMany) return copyTool(tool, { execute });
  return copyTool(tool, {
    execute,
    parameters: withConnection(tool.parameters as TObject, usableNames(access, appId, gated)),
    prepareArguments(raw) {
      const args = tool.prepareArguments ? tool.prepareArguments(raw) : raw;
      if (namedConnection(args) === undefined) return args;
      const connection = requireConnection(access, appId, gated, args);
      if (!isUsable(access, appId, connection.id, gated)) {
        throw new Error(offText(access, appId, gated, connection, usableNames(access, appId, gated)));
      }
      return { ...(args as object), connection: shownName(access, connection.name) };
    },
  });
}

/**
 * Without those of which the tool knows nothing. The user reads the arguments on the request, where the model could say
 * anything under a name of its own.
 */
function knownArguments(tool: ModelTool, raw: unknown): unknown {
  const args = tool.prepareArguments ? tool.prepareArguments(raw) : raw;
  const { properties, additionalProperties } = tool.parameters as Partial<TObject> & { additionalProperties?: unknown };
  if (!properties || additionalProperties !== undefined || !isPlainObject(args)) return args; // checked against the schema
  return Object.fromEntries(Object.entries(args).filter(([name]) => Object.hasOwn(properties, name)));
}

export function connectionExecute(
  tool: ModelTool,
  gated: GatedAction,
  appId: string,
  access: GateAccess,
  isMany: boolean,
): ModelTool['execute'] {
  return async (toolCallId, params, onUpdate, toolContext, invocation, context) => {
    const { id, name, ref } = requireConnection(access, appId, gated, params);
    const { connection: _, ...own } = params;
    const boundContext = { ...toolContext, connection: { id, name, ref } };
    return tool.execute(toolCallId, isMany ? own : params, onUpdate, boundContext, invocation, context);
  };
}

export function withConnection(schema: TObject, names: readonly string[]): TObject {
  const connection = Type.Union(
    names.map((name) => Type.Literal(name)),
    { description: 'Which connection to use; the default when left out.' },
  );
  return { ...schema, properties: { ...schema.properties, connection: Type.Optional(connection) } };
}

function gatedAction(access: GateAccess, toolName: string): GatedAction | undefined {
  return ALWAYS_AVAILABLE.includes(toolName) ? undefined : access.actionForTool(toolName);
}

/** An app's scope stands for all of its data and is never the connection of a call. */
function callConnections(access: GateAccess, { connector }: GatedAction): AccessConnection[] {
  return access.connections(connector.id).filter((it) => !isAppScope(it));
}

function usableNames(access: GateAccess, appId: string, gated: GatedAction): string[] {
  return callConnections(access, gated)
    .filter(({ id }) => isUsable(access, appId, id, gated))
    .map((it) => shownName(access, it.name));
}

function shownName(access: GateAccess, name: string): string {
  return access.shownName?.(name) ?? name;
}

function isUsable(access: GateAccess, appId: string, connectionId: string, { action }: GatedAction): boolean {
  return access.check(appId, connectionId, action.id) !== 'off';
}

function namedConnection(args: unknown): unknown {
  return typeof args === 'object' && args !== null ? (args as { connection?: unknown }).connection : undefined;
}

function requireConnection(access: GateAccess, appId: string, gated: GatedAction, args: unknown): AccessConnection {
  const { connection, error } = resolveConnection(access, appId, gated, args);
  if (!connection) throw new Error(error);
  return connection;
}

function offText(
  access: GateAccess,
  appId: string,
  { action }: GatedAction,
  connection: AccessConnection,
  alternatives: readonly string[],
): string {
  const text = `${access.appName(appId)} has no access to ${action.label} · ${shownName(access, connection.name)}`;
  return alternatives.length > 0 ? `${text}. Use one of: ${alternatives.join(', ')}` : text;
}

function blocked(reason: string): { block: { reason: string } } {
  return { block: { reason } };
}
