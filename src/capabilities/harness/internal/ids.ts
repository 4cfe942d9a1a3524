declare const kind: unique symbol;

/** Any text counts as an id of whatever kind, but no id as one of another kind. */
type Id<Kind extends string> = string & { readonly [kind]?: Kind };

/** A conversation that an app or a host has begun, and a message into it. Contracts say `sessionId` and `runId`. */
export type AppSessionId = Id<'app session'>;
export type AppRunId = Id<'app run'>;

/** The script run of an app that asked for an app run. */
export type ParentRunId = Id<'parent run'>;

/** What carries them out: an agent session, each of its runs, and the session in which the toolkit keeps its messages. */
export type AgentSessionId = Id<'agent session'>;
export type AgentRunId = Id<'agent run'>;
export type PiSessionId = Id<'pi session'>;
