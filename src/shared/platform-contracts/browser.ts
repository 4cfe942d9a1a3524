/*
 * Declares the entries through which a pane places and steers its web page. A pane first acquires
 * a host token for its owner, sends it with each update of its bounds, and gives it back on
 * release. Navigation names a tab instead, and the live state names a workspace.
 */
import Type, { type Static } from 'typebox';
import { FindRequest, FindResult } from '../interface/find-in-page.ts';
import { mutate, subscribe } from '../sdk/contract.ts';
import { closed, IdText, integer, oneOf, orNull, text } from '../sdk/schemas.ts';
import { describedObject, ViewBounds } from './schemas.ts';

/** Where a pane shows its web page, and which one. */
export const BrowserHostUpdate = closed({
  hostToken: IdText,
  seq: integer(0),
  bounds: ViewBounds,
  visibleResourceId: orNull(IdText),
  visibleTabId: Type.Optional(orNull(IdText)),
});
export type BrowserHostUpdate = Static<typeof BrowserHostUpdate>;

/**
 * A refused update is a normal answer with a reason, not an error, so the caller has to look at
 * "accepted".
 */
export type BrowserHostAnswer =
  { accepted: true } | { accepted: false; reason: 'stale-token' | 'stale-seq' | 'not-owned' };

const TabAddress = closed({ tabId: IdText });
/**
 * The minimum of three characters fits the shortest key of two parts, such as "a/b".
 */
const PaneAddress = closed({ owner: text(3, 200) }); // a workspace key

/**
 * An update must name visibleResourceId, if only as null, while visibleTabId may be left out. The
 * sequence number starts at 0 or above; -1 is refused.
 */
export const browserPaneContracts = {
  'browser.hostAcquire': mutate(closed({ owner: IdText }), closed({ hostToken: Type.String() })),
  'browser.hostUpdate': mutate(BrowserHostUpdate, describedObject<BrowserHostAnswer>()),
  'browser.hostRelease': mutate(closed({ hostToken: IdText }), closed({})),
  'browser.viewsHide': mutate(closed({}), closed({})),
  'browser.viewsShow': mutate(closed({}), closed({})),
  'browser.navigate': mutate(closed({ tabId: IdText, url: text(1, 4_096) }), closed({})),
  'browser.back': mutate(TabAddress, closed({})),
  'browser.forward': mutate(TabAddress, closed({})),
  'browser.reload': mutate(TabAddress, closed({})),
  'browser.find': mutate(FindRequest, FindResult),
  'browser.recaptureMenu': mutate(
    closed({ x: Type.Number(), y: Type.Number() }),
    closed({ action: orNull(Type.Literal('recapture')) }),
  ),
  'browser.liveState': subscribe(PaneAddress, closed({ state: oneOf('none', 'live', 'controlled') })),
  'browser.liveTakeBack': mutate(PaneAddress, closed({})),
};
