/*
 * Takes a picture at full size and, while its data is too long, takes it again at half the scale
 * before. The area is measured anew for each smaller try, as the page may have changed.
 */
import type { Protocol as Devtools } from 'devtools-protocol';
import { PICTURE_LIMIT_LENGTH } from '../../../../shared/size-limits.ts';
import type { DebuggerTransport } from './transport.ts';

/**
 * The scales tried are 1/2, 1/4 and 1/8. The picture of the last is returned whatever its length.
 */
const SMALLEST = 1 / 8;

/** A PNG of the visible area or of the whole page, smaller than on the screen if there is too much in it. */
export async function screenshot(transport: DebuggerTransport, fullPage: boolean): Promise<Buffer> {
  const take = async (clip?: Devtools.Page.Viewport) => {
    const area = { ...(clip && { clip }), ...(fullPage && { captureBeyondViewport: true }) };
    return (await transport.send('Page.captureScreenshot', { format: 'png', ...area })).data;
  };
  let data = await take(fullPage ? await areaOf(transport, fullPage) : undefined);
  // The length is that of the base64 text, which has 4 characters for every 3 bytes.
  for (let scale = 1 / 2; data.length > PICTURE_LIMIT_LENGTH && scale >= SMALLEST; scale /= 2) {
    data = await take({ ...(await areaOf(transport, fullPage)), scale });
  }
  return Buffer.from(data, 'base64');
}

/**
 * The whole page is rounded up so that a broken last pixel is kept: a height of 1200.4 gives 1201.
 */
async function areaOf(transport: DebuggerTransport, isWhole: boolean): Promise<Devtools.Page.Viewport> {
  const { cssContentSize, cssVisualViewport: seen } = await transport.send('Page.getLayoutMetrics');
  if (!isWhole) return { x: seen.pageX, y: seen.pageY, width: seen.clientWidth, height: seen.clientHeight, scale: 1 };
  return { x: 0, y: 0, width: Math.ceil(cssContentSize.width), height: Math.ceil(cssContentSize.height), scale: 1 };
}
