/*
 * Checks what of a chat and of the model list reaches a phone. The values go through the wire
 * functions and then through a played phone, so they also pass the handling of a real entry. The
 * cases exceed the limits on purpose and compare what is left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PhoneEntryTypes } from '../../platform/ingress/remote/index.ts';
import { PlayedPhone } from '../../platform/ingress/remote/internal/policy/testing-phone.ts';
import type { ChatModelList, ConversationView, MessageView } from '../../shared/sdk/index.ts';
import { conversationWire, modelsWire } from './chat-wire.ts';
import { calls } from './limits.ts';

const ID = '00112233-4455-6677-8899-aabbccddeeff';
const image = { id: ID, tool: '1', width: 1, height: 1, size: 1, sha256: 'a'.repeat(64) };
/**
 * Both texts are longer than a row may carry, and each family in the summary consists of several
 * code points, so a cut can fall inside one.
 */
const tool = { id: '1', service: 'S'.repeat(99), summary: '👨‍👩‍👧'.repeat(99), state: 'done' as const };

function message(rest: Partial<MessageView> = {}): MessageView {
  const empty = { text: '', tools: [], interactionIds: [], error: null, createdAt: 1 };
  return { id: ID, role: 'assistant', ...empty, ...rest };
}

/** What the phone gets of such a chat. */
async function sent(
  messages: MessageView[],
  { minor = 10, ...rest }: Partial<ConversationView> & { minor?: number } = {},
) {
  const view: ConversationView = { id: ID, title: 'Chat', state: 'idle', model: null, messages, ...rest };
  // The view does not change here, so the stream has its initial value and nothing to emit or
  // close.
  const open = () => ({ initial: conversationWire(view, minor), close() {} });
  // A stream needs a rate for its events besides the limits of a call.
  const limits = { ...calls(60).limits, maxEventsPerSecond: 4 };
  const stream = await new PlayedPhone({ 'conversations.get': { limits, open } }).watch('conversations.get', {
    conversationId: ID,
  });
  return stream.values[0]!;
}

test('of a chat the newest messages go that fit', async () => {
  // The creation time is the index, so the result shows which messages were kept and in what
  // order.
  const messages = Array.from({ length: 120 }, (_, index) => message({ createdAt: index, text: 'a'.repeat(9_000) }));
  const chat = await sent(messages, { title: 'T'.repeat(80), model: 'm'.repeat(513) });
  // Each text is first cut from 9,000 to 8,000 characters. Of these messages five fit, and they
  // are the last five, still oldest first.
  assert.deepEqual(
    chat.messages.map(({ createdAt, text }) => [createdAt, text.length]),
    [115, 116, 117, 118, 119].map((createdAt) => [createdAt, 8_000]),
  );
  // A title of 80 characters keeps 59 and an ellipsis, but a model reference of 513 is dropped
  // whole.
  assert.deepEqual([chat.title, chat.model], [`${'T'.repeat(59)}…`, null]);
  // Short messages meet the limit on their number before the one on bytes: 100 of 120 remain.
  assert.equal((await sent(Array(120).fill(message()))).messages.length, 100);
});

test('a message has no more than a phone knows of', async () => {
  const full = message({
    ...{ thinking: 'Hm', redactedText: 'x', error: '!'.repeat(400) },
    ...{ interactionIds: Array(20).fill(ID), tools: Array(60).fill(tool), images: Array(6).fill(image) },
  });
  const [shown] = (await sent([full])).messages;
  const { tools, images, interactionIds, error } = shown!;
  assert.deepEqual([tools.length, images?.length, interactionIds.length, error?.length], [50, 4, 16, 300]);
  // Without images to show, the key itself is missing rather than undefined or an empty list, be
  // it for an old phone or for a message that has none.
  assert.ok(!('images' in (await sent([full], { minor: 1 })).messages[0]!));
  assert.ok(!('images' in (await sent([message()])).messages[0]!));
});

const models = (count: number, name: string) =>
  Array.from({ length: count }, (_, index) => ({ ref: `ai/${index}`, name }));
/**
 * In the first case the long names of `a` use up the room after 76 of 300 models, so `b` is not
 * even sent empty. In the second, a reference of 513 characters costs the first connection its
 * place, and an empty one costs `b` its second model.
 */
const lists: { name: string; list: ChatModelList; sent: [connection: string, models: number][] }[] = [
  {
    name: 'no connection follows one that lost models',
    list: {
      default: null,
      connections: ['a', 'b'].map((connection) => ({ connection, label: '', models: models(300, '型'.repeat(300)) })),
    },
    sent: [['a', 76]],
  },
  {
    name: 'what has no usable reference is left out',
    list: {
      default: 'x'.repeat(513),
      connections: [
        { connection: 'x'.repeat(513), label: '', models: models(1, '') },
        { connection: 'b', label: 'B'.repeat(300), models: [...models(1, ''), { ref: '', name: '' }] },
      ],
    },
    sent: [['b', 1]],
  },
];

for (const { name, list, sent: expected } of lists) {
  test(`the models: ${name}`, async () => {
    const phone = new PlayedPhone({ 'chat.models': { ...calls(60), read: () => modelsWire(list) } });
    const wire: PhoneEntryTypes['chat.models']['result'] = await phone.read('chat.models', {});
    assert.deepEqual(
      wire.connections.map((it) => [it.connection, it.models.length]),
      expected,
    );
    // Null stays null, and the default that is too long becomes null as well.
    assert.equal(wire.default, null);
  });
}
