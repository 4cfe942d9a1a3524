/*
 * Gives agents two tools that only read: a text search and a lookup by id. `acquire` picks the
 * table that the connection's `ref` names, then `run` builds a SELECT whose names come from the
 * spec and whose values are bound. Both tools return their rows through `shown`, which masks the
 * private fields.
 */
import Type, { type Static } from 'typebox';
import { type Connection, quotedName } from '../../../platform/db/index.ts';
import {
  type AcquiredRun,
  CapabilityHarnessTool,
  type RunPrivacy,
  type ToolContext,
  type ToolResult,
  toolText,
} from '../../../platform/tool-base/index.ts';
import { closed } from '../../../shared/sdk/schemas.ts';
import type { TableSpec } from './table-specs.ts';
import { containsText } from './text-search.ts';

/** What the module's run resource adds to the tool context under `database`. */
export interface DatabaseRun {
  tables: readonly TableSpec[];
  getDb(): Connection;
  signal: AbortSignal;
}

interface TableRun {
  db: Connection;
  spec: TableSpec;
  connectionName: string;
}

type Row = Record<string, unknown>;

const FindParams = closed({
  query: Type.String({ pattern: '\\S' }),
  limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 50 })),
});
const ReadParams = closed({ id: Type.String({ minLength: 1 }) });

abstract class TableTool<Params> extends CapabilityHarnessTool<TableRun, Params> {
  readonly privacy = { scrubResult: true, maskImages: false };

  acquire({ database, databasePrivacy, connection }: ToolContext): AcquiredRun<TableRun> {
    // The cast relies on `install` having put a `DatabaseRun` under this key.
    const run = database as DatabaseRun | undefined;
    const spec = run?.tables.find(({ table }) => table === connection?.ref);
    if (!run || !connection || !spec) throw new Error('This run has no saved records.');
    // `getDb` throws here, before `run` starts, if the database cannot be opened or a table fails
    // its check.
    return {
      run: { db: run.getDb(), spec, connectionName: connection.name },
      privacy: databasePrivacy as RunPrivacy,
      signal: run.signal,
    };
  }
}

class FindRecordsTool extends TableTool<Static<typeof FindParams>> {
  readonly name = 'find_records';
  readonly label = 'Find records';
  readonly description = 'Find saved records whose text fields contain a text.';
  readonly parameters = FindParams;

  async run({ query, limit = 20 }: Static<typeof FindParams>, run: TableRun): Promise<ToolResult> {
    // Private fields are left out because even a match on a masked value would tell what it
    // contains.
    const searched = run.spec.fields.filter((field) => field.type === 'text' && !field.private);
    // Without columns the condition would be empty and the SQL invalid.
    if (searched.length === 0) return shown(run, []);
    const columns = searched.map(({ key }) => quotedName(key));
    const { condition, values } = containsText(columns, query.trim());
    // The text is bound once for each searched column, then the limit: two columns take text,
    // text, limit. The order by id decides which rows remain when the limit cuts the result.
    const rows = run.db
      .prepare<unknown[], Row>(`${selection(run.spec)} WHERE ${condition} ORDER BY id LIMIT ?`)
      .all(...values, limit);
    return shown(run, rows);
  }
}

class ReadRecordTool extends TableTool<Static<typeof ReadParams>> {
  readonly name = 'read_record';
  readonly label = 'Read record';
  readonly description = 'Read one saved record by its id.';
  readonly parameters = ReadParams;

  async run({ id }: Static<typeof ReadParams>, run: TableRun): Promise<ToolResult> {
    // An unknown id gives an empty `records` list, not an error.
    return shown(run, run.db.prepare<[string], Row>(`${selection(run.spec)} WHERE id = ?`).all(id));
  }
}

export const DATABASE_TOOLS = [new FindRecordsTool(), new ReadRecordTool()] as const;

/**
 * Private columns are selected too, so rows from this query must go through `shown` before they
 * are returned.
 */
function selection({ table, fields }: TableSpec): string {
  return `SELECT ${['id', ...fields.map(({ key }) => quotedName(key))].join(', ')} FROM ${quotedName(table)}`;
}

function shown({ spec, connectionName }: TableRun, rows: readonly Row[]): ToolResult {
  // The mask replaces the value whatever it is, so even an empty private field shows as
  // '[private]'.
  const hidden = spec.fields.filter((field) => field.private).map(({ key }) => [key, '[private]']);
  const records = rows.map((row) => ({ ...row, ...Object.fromEntries(hidden) }));
  return toolText({ connection: connectionName, records });
}
