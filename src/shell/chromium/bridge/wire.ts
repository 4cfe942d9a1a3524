import type { Message } from '../../types.ts';

/** JSON values, and beside them what JSON cannot say, with its place: byte arrays (as Base64) and absent arguments. */
export type Packed = [values: Message[], apart: [path: (string | number)[], content: string | null][]];

export function pack(values: Message[]): Packed {
  const apart: Packed[1] = [];
  return [takeApart(values, [], apart) as Message[], apart];
}

export function unpack([values, apart]: Packed): Message[] {
  if (!Array.isArray(values)) throw new TypeError('values expected');
  for (const [path, content] of apart) {
    // biome-ignore lint/suspicious/noExplicitAny: a wrong path throws here, and the message is dropped
    let owner: any = values;
    // Own fields only: the page may have made up the path.
    const follow = (step: string | number) => {
      if (!Object.hasOwn(owner, step)) throw new TypeError('no such place');
      return owner[step];
    };
    for (const step of path.slice(0, -1)) owner = follow(step);
    const last = path.at(-1) ?? '';
    follow(last);
    owner[last] = content === null ? undefined : new Uint8Array(Buffer.from(content, 'base64'));
  }
  return values;
}

/** `path` leads to the value. It is changed on the way and copied only where something is found. */
function takeApart(value: Message, path: (string | number)[], apart: Packed[1]): Message {
  if (typeof value !== 'object' || value === null) return value;
  if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) {
    apart.push([[...path], base64(value)]);
    return null;
  }
  const owner = value as Record<string | number, Message>;
  let copy = owner;
  for (const name of Array.isArray(value) ? value.keys() : Object.keys(value)) {
    const inner = owner[name];
    if (inner === undefined && path.length === 0) apart.push([[name], null]);
    if (typeof inner !== 'object' || inner === null) continue;
    path.push(name);
    const rest = takeApart(inner, path, apart);
    path.pop();
    if (rest === inner) continue;
    if (copy === owner) copy = (Array.isArray(value) ? [...value] : { ...value }) as typeof owner;
    copy[name] = rest;
  }
  return copy;
}

function base64(value: ArrayBuffer | ArrayBufferView): string {
  const bytes = ArrayBuffer.isView(value)
    ? Buffer.from(value.buffer, value.byteOffset, value.byteLength)
    : Buffer.from(value);
  return bytes.toString('base64');
}
