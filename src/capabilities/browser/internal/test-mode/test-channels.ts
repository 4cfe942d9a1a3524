/*
 * Registers the channels by which a test driver controls browser tabs. Some work on the tab
 * manager directly, others name a tab by id or take the active one and run through a bridge that
 * lives for that single call. Plain probes of the active tab need no bridge and answer with a
 * fallback when there is no tab. Nothing is kept between calls except the tabs themselves, which a
 * reset closes.
 */
import type { TestModeRegistrar } from '../../../../platform/context/index.ts';
import { createLogger } from '../../../../platform/logging/index.ts';
import { errorMessage } from '../../../../shared/error-message.ts';
import type { Rectangle, View } from '../../../../shell/types.ts';
import type { DebuggerBridge } from '../cdp/debugger-bridge.ts';
import { type BridgedTabs, withTabBridge } from './tab-bridge.ts';
import { clickFirstInPage, dumpControlsInPage, readTextInputsInPage } from './test-reads.page.js';

interface TextInput {
  label: string;
  tag: string;
  value: string;
  valueLength: number;
}

const log = createLogger('browser');

/** The channels through which the test driver opens, uses, reads and closes tabs. */
export function setupBrowserTestMode(registrar: TestModeRegistrar, browser: BridgedTabs): void {
  const { tabs } = browser;
  registrar.handle('test:create_browser_tab', async (_sender, url) => {
    // A missing, empty or about:blank address gives a hidden tab. Below, a missing one becomes an
    // empty string rather than the text "undefined".
    const isEmpty = !url || url === 'about:blank';
    return { tabId: await tabs.createTab(String(url ?? ''), { visible: !isEmpty }) };
  });
  registrar.handle('test_simulate_restart', () => tabs.closeAllTabs());
  // Takes the last entry of the list as the latest tab, so it relies on getAllTabs keeping the
  // order of creation.
  registrar.handle('get_latest_tab_id', () => tabs.getAllTabs().at(-1)?.id ?? null);
  registrar.handle('test_list_tabs', () => tabs.getAllTabs().map(({ id, url, owner }) => ({ id, url, owner })));

  /** A channel whose first argument is the id of the tab. */
  const handleInTab = (channel: string, run: (bridge: DebuggerBridge, argument: string) => Promise<unknown>) =>
    registrar.handle(channel, (_sender, tabId, argument) =>
      withTabBridge(browser, String(tabId), channel, (bridge) => run(bridge, String(argument))),
    );
  handleInTab('click_in_tab', clickInTab);
  handleInTab('eval_in_tab', (bridge, expression) => bridge.evaluate(expression));
  handleInTab('get_post_fill_diagnostics', async (bridge) => {
    const snapshot = await bridge.snapshot();
    // Each frame answers with its own list, and flat joins them into one, so fields inside iframes
    // are included.
    const domInputs = (await bridge.evaluateInAllFrames(readTextInputsInPage)).flat() as TextInput[];
    log.debug(`get_post_fill_diagnostics: ${domInputs.length} input(s), snapshot length=${snapshot.length}`);
    return { snapshot, domInputs };
  });
  setupTestModeProbes(registrar, browser);
  registrar.onReset(() => tabs.closeAllTabs());
}

/** What the driver can ask of the tab that was shown last. */
function setupTestModeProbes(registrar: TestModeRegistrar, browser: BridgedTabs): void {
  const { tabs } = browser;
  const activeTab = () => tabs.getTab(tabs.getActiveTabId() ?? '');
  // The value given as without is the answer when no tab is active, so these probes can be polled
  // before a tab exists.
  const handleActive = <Answer>(channel: string, without: Answer, probe: (view: View) => Answer | Promise<Answer>) =>
    registrar.handle(channel, () => {
      const tab = activeTab();
      return tab ? probe(tab.view) : without;
    });
  handleActive<string | null>('__test_active_tab_url', null, ({ page }) => page.url);
  handleActive<Rectangle | null>('__test_active_tab_bounds', null, ({ bounds }) => bounds);
  handleActive('__test_active_tab_is_visible', false, ({ isVisible }) => isVisible);
  handleActive('__test_active_tab_nav_type', -1, async ({ page }) => {
    try {
      const type = await page.runScript(`performance.getEntriesByType('navigation')[0]?.type`);
      // Only 'navigate' counts as 0. A reload, a history move or a missing entry gives 1, and a
      // script that fails gives -1, the same as no tab.
      return type === 'navigate' ? 0 : 1;
    } catch (error) {
      log.warn('__test_active_tab_nav_type failed:', errorMessage(error));
      return -1;
    }
  });

  // Unlike the probes above, these channels throw without an active tab, since an empty result
  // could pass for an empty page.
  const handleInActive = (channel: string, run: (bridge: DebuggerBridge) => Promise<unknown>) =>
    registrar.handle(channel, () => {
      const tab = activeTab();
      if (tab) return withTabBridge(browser, tab.id, channel, run);
      const message = `[test] ${channel}: no active tab`;
      log.error(message);
      throw new Error(message);
    });
  handleInActive('dump_active_tab_dom', async (bridge) => {
    const fields = (await bridge.evaluate(dumpControlsInPage)) as object[];
    log.debug(`dump_active_tab_dom: ${fields.length} field(s)`);
    return { fields };
  });
  handleInActive('capture_active_tab_screenshot', async (bridge) => {
    const picture = await bridge.screenshot();
    log.debug(`capture_active_tab_screenshot: ${picture.length} bytes`);
    // The picture travels as base64 text, which the driver has to decode back to bytes.
    return picture.toString('base64');
  });
}

async function clickInTab(bridge: DebuggerBridge, selector: string): Promise<void> {
  // The rest after the prefix is what to look for: 'text:send' searches for "send". Errors from
  // this search go straight to the caller.
  if (selector.startsWith('text:')) return bridge.clickByText(selector.slice('text:'.length));
  try {
    await bridge.clickByCss(selector);
  } catch (error) {
    log.warn('click_in_tab: clickByCss failed, falling back to evaluate:', errorMessage(error));
    // A DOM click needs no position on the screen, so it also reaches an element that is not
    // displayed. It looks in the page's own document and does nothing if the selector matches no
    // element there.
    await bridge.evaluate(clickFirstInPage, selector);
  }
}
