import type { CollectionRecord, CollectionService } from '../../../capabilities/database/index.ts';
import type { HostTool } from '../../../capabilities/harness/index.ts';
import type { AccessService } from '../../../platform/access/index.ts';
import { redactJsonText } from '../../../platform/tool-base/index.ts';
import { PII_PREFIX, PII_TOKENS } from '../../../shared/pii-token.ts';

type Body = CollectionRecord['body'];
type Redact = (text: string) => string;

interface ShownRecords {
  access: Pick<AccessService, 'check'>;
  collections: Pick<CollectionService, 'ids' | 'get'>;
  /** Replaces the private values that the model does not see. */
  redact: Redact;
}

/** Has an app's agent get, put and delete the records that it means. */
export function withShownRecords(tools: Map<string, HostTool>, records: ShownRecords): Map<string, HostTool> {
  return new Map(
    [...tools].map(([name, { tool, ...host }]) => {
      if (!/^database_(get|put|delete)$/.test(name)) return [name, { tool, ...host }];
      const execute: typeof tool.execute = async (callId, args, onUpdate, context, ...rest) => {
        const meant = context.appId ? recordMeant(context.appId, args.connection, args, records) : args;
        return tool.execute(callId, meant, onUpdate, context, ...rest);
      };
      return [name, { tool: { ...tool, execute }, ...host }];
    }),
  );
}

/** What a model means by a call for one record. It has seen private values only as placeholders. */
export function recordMeant<Args extends { id: string; body?: Body }>(
  appId: string,
  connection: string,
  args: Args,
  { access, collections, redact }: ShownRecords,
): Args {
  // A model that may not read the records has seen none of them.
  if (access.check(appId, connection, 'database.read') === 'off') return args;
  const id = idMeant(args.id, () => collections.ids(appId, connection), redact);
  const stored = args.body && collections.get(appId, connection, id).record;
  return { ...args, id, ...(stored && { body: bodyMeant(args.body!, stored.body, redact) }) };
}

/**
 * The id of the record that a model means. It knows a private value only by its placeholder, which comes back as the value
 * stands in the profile: "Avery", where the record is called "avery".
 */
function idMeant(id: string, ids: () => readonly string[], redact: Redact): string {
  const wanted = shown(id, redact);
  if (!wanted.includes(PII_PREFIX)) return id;
  const [meant = id, ...others] = ids().filter((it) => shown(it, redact) === wanted);
  if (others.length > 0) {
    throw new Error('Several records have this id, each with another spelling of a private value.');
  }
  return meant;
}

/** The fields as a model means them: those that look to it as before keep what is stored, be it a text or a number. */
function bodyMeant(body: Body, stored: Body, redact: Redact): Body {
  const fields = Object.entries(body).map(([key, value]) => {
    const isLeft = Object.hasOwn(stored, key) && shown(stored[key], redact) === shown(value, redact);
    return [key, isLeft ? stored[key] : value];
  });
  return Object.fromEntries(fields);
}

/**
 * What an app keeps can hold the text of a placeholder. A model that sends it back would give the app the private value,
 * so it sees another text.
 */
export function withoutPlaceholders<Value>(value: Value): Value {
  const json = JSON.stringify(value).replace(PII_TOKENS, (token) => `[${token.slice(PII_PREFIX.length, -2)}]`);
  return JSON.parse(json);
}

/** In a list, as a value alone would not be read as JSON. */
function shown(value: unknown, redact: Redact): string {
  return redactJsonText(JSON.stringify(withoutPlaceholders([value])), redact);
}
