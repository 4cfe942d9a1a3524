/*
 * Gives the chat its tools for the records that installed apps keep, plus one that shows a record
 * as a card where a workspace service is present. A call enters through the `execute` that
 * `recordsTool` makes, which checks the calling app, runs the tool and turns its answer into JSON.
 * Where a call names a record by id, that id is settled first, then `#admit` lets the call through
 * or asks the user, and the collections come last. Access levels are not kept between these steps
 * but asked for again, so the order of the steps matters.
 */
import Type, { type Static, type TProperties } from 'typebox';
import type { CollectionRecord, CollectionService } from '../../../capabilities/database/index.ts';
import type { HostTool } from '../../../capabilities/harness/index.ts';
import type { WorkspaceService } from '../../../capabilities/workspace/index.ts';
import { type AccessLevel, type AccessService, appScopeId, isAppScope } from '../../../platform/access/index.ts';
import { CHAT_APP_ID } from '../../../platform/chat/index.ts';
import type { ApprovalOutcome } from '../../../platform/interactions/index.ts';
import { callRequestKey, type ToolContext } from '../../../platform/tool-base/index.ts';
import {
  closed,
  IdText,
  integer,
  PageCursor,
  PageLimit,
  ScalarRecord,
  Slug,
  text,
} from '../../../shared/sdk/schemas.ts';
import { RECORD_DETAIL_BYTES } from '../../../shared/workspace-contracts.ts';
import { assertChat } from '../chat-only.ts';
import { jsonResult } from '../json-result.ts';
import { chatRunOf } from './chat-run.ts';
import { recordMeant, withoutPlaceholders } from './shown-records.ts';

/**
 * The listing of apps, the scope for access checks and the address of a collection all build on
 * this one value, so they cannot drift apart.
 */
const CONNECTOR = 'database';

const Collection = { app: Slug, collection: Slug };
const OneRecord = { ...Collection, id: IdText };
/**
 * Zero is in range because a put sends it for a record that does not exist yet.
 */
const Revision = integer(0);

/**
 * `Exclude` makes the compiler demand a text for each outcome but approval, so a new outcome
 * cannot reach the error in `#admit` without a message.
 */
const ENDINGS: Record<Exclude<ApprovalOutcome, 'approved'>, string> = {
  denied: 'Denied by user',
  expired: 'Approval ended',
  cancelled: 'Approval ended',
};

interface ChatRecordsDeps {
  access: Pick<AccessService, 'actionLabel' | 'appName' | 'check' | 'connections'>;
  collections: Pick<CollectionService, 'tables' | 'ids' | 'get' | 'list' | 'find' | 'put' | 'delete'>;
  /**
   * Without it `tools` leaves out `attach_record`; the other tools do not need it.
   */
  workspace?: Pick<WorkspaceService, 'attachRecord'>;
  /** Replaces the private values that the model does not see. */
  redact(text: string): string;
}

/** What a call is told about itself. */
interface Call {
  tool: string;
  id: string;
  context: ToolContext;
  /**
   * Goes to the approval request alone; the calls to the collections get no signal.
   */
  signal: AbortSignal | undefined;
}

/**
 * `Fields` ties the schema to the arguments of `run`, so a parameter renamed in only one of them
 * does not compile.
 */
interface RecordsTool<Fields extends TProperties> {
  name: string;
  description: string;
  /**
   * Declared on the tool only. What a call is checked for is named again inside `run`, so a change
   * to one needs a look at the other.
   */
  actions: string[];
  parameters: Fields;
  run(args: Static<ReturnType<typeof closed<Fields>>>, call: Call): unknown;
}

/**
 * The records that the installed apps keep, for the chat. No connector names these tools, so that each asks for its own
 * admission to the data of the app.
 */
export class ChatRecords {
  readonly #deps: ChatRecordsDeps;

  constructor(deps: ChatRecordsDeps) {
    this.#deps = deps;
  }

  tools(): Map<string, HostTool> {
    const { collections, workspace } = this.#deps;
    const tools = [
      recordsTool({
        name: 'records_apps',
        description:
          'List the installed apps whose records you can read, with their collections and field names. Call it first.',
        actions: ['database.read'],
        parameters: {},
        run: () => ({ apps: this.#apps() }),
      }),
      recordsTool({
        name: 'records_get',
        description: 'Read one record of one collection of an app, by id.',
        actions: ['database.read'],
        parameters: OneRecord,
        run: async (args, call) => ({ record: await this.#read(args, call) }),
      }),
      recordsTool({
        name: 'records_list',
        description:
          'List the records of one collection of an app, in id order. Send nextCursor back as cursor for the next page.',
        actions: ['database.read'],
        parameters: { ...Collection, cursor: Type.Optional(PageCursor), limit: Type.Optional(PageLimit) },
        run: async (args, call) => {
          await this.#admit('database.read', args, call);
          return collections.list(CHAT_APP_ID, connectionOf(args), args.cursor, args.limit);
        },
      }),
      recordsTool({
        name: 'records_find',
        description: 'Find the records of one collection whose text fields contain the words.',
        actions: ['database.find'],
        parameters: { ...Collection, query: text(1, 200), limit: Type.Optional(integer(1, 50)) },
        run: async (args, call) => {
          // Called for its throw at `off`: when reading is what the user is asked for, `#admit`
          // below checks reading alone and would pass over a forbidden find.
          this.#level('database.find', args);
          // It answers with whole records, which the user may want to be asked for, or not to be read at all.
          const asksToRead = this.#level('database.read', args) === 'ask';
          // One question at most. With find at `allow` and read at `ask`, it is about reading;
          // with find at `ask` and read at `allow`, about finding; with both at `ask`, the one
          // about reading stands for both.
          await this.#admit(asksToRead ? 'database.read' : 'database.find', args, call);
          return collections.find(CHAT_APP_ID, connectionOf(args), args.query, args.limit);
        },
      }),
      recordsTool({
        name: 'records_put',
        description:
          'Create or replace one record. expected_revision is 0 for a new record, else the revision you read.',
        actions: ['database.write'],
        parameters: { ...OneRecord, body: ScalarRecord, expected_revision: Revision },
        run: async (args, call) => {
          // Comes first, so a call for which no key can be made ends before the user is asked
          // about the change.
          const requestKey = requestKeyOf(call);
          const meant = this.#meant('database.write', args);
          // The user is asked about the settled arguments, the same that are written afterwards,
          // and not about the id as the model sent it.
          await this.#admit('database.write', meant, call);
          const { id, body, expected_revision: expectedRevision } = meant;
          const connection = connectionOf(args);
          return collections.put(CHAT_APP_ID, { connection, id, body, expectedRevision, requestKey });
        },
      }),
      recordsTool({
        name: 'records_delete',
        description: 'Delete one record. expected_revision is the revision you read.',
        actions: ['database.delete'],
        parameters: { ...OneRecord, expected_revision: Revision },
        run: async (args, call) => {
          const requestKey = requestKeyOf(call);
          const meant = this.#meant('database.delete', args);
          await this.#admit('database.delete', meant, call);
          const { id, expected_revision: expectedRevision } = meant;
          return collections.delete(CHAT_APP_ID, { connection: connectionOf(args), id, expectedRevision, requestKey });
        },
      }),
      ...(workspace ? [this.#attachTool(workspace)] : []),
    ];
    return new Map(tools.map((it) => [it.tool.name, it]));
  }

  #attachTool(workspace: Pick<WorkspaceService, 'attachRecord'>): HostTool {
    return recordsTool({
      name: 'attach_record',
      description: "Show one record as a card in this chat's workspace on the desktop.",
      actions: ['zivra.show_record', 'database.read'],
      parameters: OneRecord,
      run: async (args, call) => {
        const run = chatRunOf(call.context);
        // Checked before the read, so nobody is asked to approve a card that has nowhere to go.
        if (!run) throw new Error('This run has no Chat workspace.');
        const record = await this.#read(args, call);
        if (!record) throw new Error('No record has this id');
        const { app, collection } = args;
        // The title for record `7` in `items` of an app named Notes is `Notes · items · 7`.
        const card = workspace.attachRecord(run.workspaceKey, {
          entityKey: `${connectionOf(args)}/${record.id}`,
          title: `${this.#deps.access.appName(app)} · ${collection} · ${record.id}`,
          detail: recordDetail(record.body),
          requestId: null,
        });
        return { resourceId: card.id };
      },
    });
  }

  /** Names only, so nobody is asked. */
  #apps() {
    // Only `off` drops an app, so one at `ask` is listed too, and a later read of it may still
    // need the user.
    const { access, collections } = this.#deps;
    return access
      .connections(CONNECTOR)
      .filter((it) => isAppScope(it) && access.check(CHAT_APP_ID, it.id, 'database.read') !== 'off')
      .map(({ owner, name }) => ({
        app: owner,
        name,
        collections: collections.tables(owner).map((table) => ({ name: table.name, fields: table.fields })),
      }));
  }

  /**
   * Null is a valid answer here: `records_get` passes it on, while `attach_record` makes it an
   * error.
   */
  async #read(args: { app: string; collection: string; id: string }, call: Call): Promise<CollectionRecord | null> {
    const { app, collection, id } = args;
    const meant = this.#meant('database.read', { app, collection, id });
    await this.#admit('database.read', meant, call);
    return this.#deps.collections.get(CHAT_APP_ID, connectionOf(args), meant.id).record;
  }

  /** Settles once the call may go on, which at the level `ask` only the user can decide. */
  async #admit(action: string, args: RecordArgs, { tool, id, context, signal }: Call): Promise<void> {
    if (this.#level(action, args) === 'allow') return;
    const { interactions } = context;
    // Reached only when the level is not `allow`, so a run without interactions can still do what
    // needs no question.
    if (!interactions) throw new Error('This run cannot ask for approval');
    const { access } = this.#deps;
    const connectionId = appScopeId(CONNECTOR, args.app);
    const actionLabel = access.actionLabel(action);
    const connectionName = access.appName(args.app);
    const request = { toolCallId: id, name: tool, args, actionId: action, connectionId, actionLabel, connectionName };
    const outcome = await interactions.approve({ ...request, summary: summaryOf(args) }, signal);
    if (outcome !== 'approved') throw new Error(ENDINGS[outcome]);
    // Only a change to `off` stops the call here; `ask` passes, since the user has just approved.
    this.#level(action, args); // it may have changed meanwhile
  }

  /** Refuses at the level `off`. */
  #level(action: string, { app }: RecordArgs): AccessLevel {
    const { access } = this.#deps;
    const level = access.check(CHAT_APP_ID, appScopeId(CONNECTOR, app), action);
    if (level === 'off') {
      throw new Error(`Chat has no access to ${access.actionLabel(action)} · ${access.appName(app)}`);
    }
    // Never `off`, so `#admit` can take whatever is not `allow` as a case for the user.
    return level;
  }

  #meant<Args extends RecordArgs & { id: string }>(action: string, args: Args): Args {
    this.#level(action, args); // before any record is looked at
    return recordMeant(CHAT_APP_ID, connectionOf(args), args, this.#deps);
  }
}

/**
 * List and find have no `id`, and only a put has a `body`; `summaryOf` goes by which of them are
 * there.
 */
interface RecordArgs {
  app: string;
  collection: string;
  id?: string;
  body?: ScalarRecord;
}

function recordsTool<Fields extends TProperties>({ run, parameters, ...rest }: RecordsTool<Fields>): HostTool {
  const { name, description, actions } = rest;
  return {
    appId: CHAT_APP_ID,
    actions,
    tool: {
      name,
      label: name,
      description,
      parameters: closed(parameters),
      async execute(id, args, _onUpdate, context, _invocation, { abortSignal: signal }) {
        assertChat(context.appId);
        // An error from `run` passes through as a rejection and does not become a JSON answer.
        return jsonResult(withoutPlaceholders(await run(args, { tool: name, id, context, signal })));
      },
    },
  };
}

/**
 * Access is checked for the app without the collection, so one level per action holds for all
 * collections of an app.
 */
function connectionOf({ app, collection }: RecordArgs): string {
  return `${appScopeId(CONNECTOR, app)}:${collection}`;
}

function requestKeyOf({ id, context }: Call): string {
  return callRequestKey(chatRunOf(context)?.runId ?? '', id);
}

/** Says what is to change, but no value. */
function summaryOf({ collection, id, body }: RecordArgs): string {
  // A put of `title` and `done` to record `7` reads `items · 7 · fields: title, done`; a list
  // reads just `items`.
  const parts = [collection, ...(id === undefined ? [] : [id])];
  if (body) parts.push(`fields: ${Object.keys(body).join(', ')}`);
  return parts.join(' · ');
}

/** The fields as JSON, without the last ones where a card has no room for all. */
export function recordDetail(body: ScalarRecord): string {
  // Whole fields are dropped, so the text stays valid JSON. With a limit of 10 bytes,
  // `{"a":1,"b":2}` has 13 and loses `b`; `{"a":1}` has 7 and is returned.
  const fields = Object.entries(body);
  for (;;) {
    const detail = JSON.stringify(Object.fromEntries(fields));
    // Bytes are counted, not characters, as text beyond ASCII takes more room. The check for no
    // fields ends the loop with `{}` even where that would not fit.
    if (Buffer.byteLength(detail) <= RECORD_DETAIL_BYTES || fields.length === 0) return detail;
    fields.pop();
  }
}
