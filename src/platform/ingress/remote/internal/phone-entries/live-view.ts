import Type, { type Static } from 'typebox';
import { mutate, subscribe } from '../../../../../shared/sdk/contract.ts';
import { closed, integer, oneOf, orNull, shortText, text } from '../../../../../shared/sdk/schemas.ts';
import { Count, Uuid } from '../protocol/fields.ts';
import { Empty } from './fields.ts';
import { since } from './phone-entry.ts';

/** The keys that a phone may press in a page. */
export const LIVE_VIEW_KEYS = [
  'Enter',
  'Backspace',
  'Tab',
  'Escape',
  'ArrowUp',
  'ArrowDown',
  'ArrowLeft',
  'ArrowRight',
] as const;

/** In ten-thousandths of the picture, from its left or its upper edge. */
const Point = integer(0, 10_000);
/** In the page's pixels. */
const Delta = integer(-2_000, 2_000);
/** Grows whenever the picture shows another tab or begins anew. */
const Epoch = integer(0, 2_147_483_647);
const Side = integer(1, 16_384);
/** The description of a WebRTC session. */
const Sdp = text(1, 16_384);
/** Says nothing of the tab: no address and no target of the engine. */
const TabId = Type.String({ pattern: '^[A-Za-z0-9._:-]{1,64}$' });

const IceServer = closed({
  urls: Type.Array(text(0, 256, '^(?:stun|turns?):'), { minItems: 1, maxItems: 16 }),
  username: Type.Optional(text(1, 512)),
  credential: Type.Optional(text(1, 512)),
});

const LiveTab = closed({ id: TabId, title: shortText(1, 120), watched: Type.Boolean(), agent: Type.Boolean() });

const Control = oneOf('agent', 'you', 'other-phone', 'desktop');

const WatchSnapshot = closed({
  phase: oneOf('starting', 'live', 'no-page', 'grace', 'ended'),
  endReason: Type.Optional(oneOf('stopped', 'tab-closed', 'limit', 'access', 'disabled', 'error')),
  tab: orNull(closed({ epoch: Epoch, width: Side, height: Side })),
  control: Control,
  agentRunning: Type.Boolean(),
  ice: closed({ servers: Type.Array(IceServer, { maxItems: 8 }), expiresAt: Count }),
  /** For phones of minor 10 or more. */
  tabs: Type.Optional(Type.Array(LiveTab, { maxItems: 8 })),
});
export type WatchSnapshot = Static<typeof WatchSnapshot>;

const position = { x: Point, y: Point };
const LiveEvent = Type.Union([
  closed({ type: Type.Literal('tap'), ...position }),
  closed({ type: Type.Literal('scroll'), ...position, dx: Delta, dy: Delta }),
  closed({ type: Type.Literal('text'), text: shortText(1, 256) }),
  closed({ type: Type.Literal('key'), key: oneOf(...LIVE_VIEW_KEYS) }),
]);
export type LiveEvent = Static<typeof LiveEvent>;

export const LIVE_VIEW_SCHEMAS = {
  ...since(8, {
    /** The phone chooses the id of what it watches, and names it from then on. */
    'browser.watch': subscribe(closed({ conversationId: Uuid, watchId: Uuid }), WatchSnapshot),
    'browser.watch.connect': mutate(closed({ watchId: Uuid, offerSdp: Sdp }), closed({ answerSdp: Sdp })),
    'browser.control': mutate(
      closed({ watchId: Uuid, action: oneOf('take', 'release') }),
      closed({ control: Control }),
    ),
    'browser.input': mutate(
      closed({ watchId: Uuid, epoch: Epoch, seq: integer(1, 2_147_483_647), event: LiveEvent }),
      closed({ outcome: oneOf('ok', 'stale', 'not-controller', 'paused') }),
    ),
  }),
  ...since(10, { 'browser.watch.tab': mutate(closed({ watchId: Uuid, tabId: TabId }), Empty) }),
};
