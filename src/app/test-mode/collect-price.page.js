// The script of the app that the scripted chat writes. It runs in a sandbox, beside the recipe that was found.
import recipe, { endpoint, steps } from './recipe.js';

const READS = 100;
const PAUSE_MS = 100;

/** Clicks for the receipt of a product and takes the price from the response that the page gets. */
export default async function collect({ item }, { cap, signal }) {
  signal.throwIfAborted();
  const url = recipe.urlTemplate.replace('{item}', () => encodeURIComponent(item));
  const { sessionId } = await cap.call('browser.openSession', { url });
  const send = async (method, params) => (await cap.call('browser.cdp', { sessionId, method, params })).result;
  try {
    const expression = `document.querySelector(${JSON.stringify(steps[0].selector)}).click()`;
    await send('Runtime.evaluate', { expression, returnByValue: true });
    const { body, base64Encoded } = await send('Network.getResponseBody', { requestId: await findReceipt() });
    if (base64Encoded) throw new Error('Unexpected response encoding');
    const { item: found, title, price } = JSON.parse(body);
    const isText = (value) => typeof value === 'string' && value !== '';
    if (found !== item || !isText(title) || !isText(price)) throw new Error('Receipt fields changed');
    return { state: 'ok', complete: true, rowsJson: JSON.stringify([{ title, price }]) };
  } finally {
    await cap.call('browser.closeSession', { sessionId });
  }

  /** The id of its request, once that has finished. */
  async function findReceipt() {
    const finished = new Set();
    let receipt;
    let after = 0;
    for (let read = 0; read < READS; read++) {
      signal.throwIfAborted();
      const { events, next, lost } = await cap.call('browser.events', { sessionId, after, limit: 100 });
      if (lost) throw new Error('Network capture is incomplete');
      after = next;
      for (const { method, params } of events) {
        if (method === 'Network.loadingFailed') throw new Error('Network request failed');
        if (method === 'Network.loadingFinished') finished.add(params.requestId);
        if (method === 'Network.responseReceived' && isReceipt(params.response)) receipt = params.requestId;
      }
      if (finished.has(receipt)) return receipt;
      await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
    }
    throw new Error('Receipt response timed out');
  }
}

function isReceipt({ url, status, mimeType }) {
  const { origin, pathname } = new URL(url);
  if (origin !== recipe.origin || pathname !== endpoint) return false;
  if (status !== 200 || !mimeType.includes('json')) throw new Error('Receipt response failed');
  return true;
}
