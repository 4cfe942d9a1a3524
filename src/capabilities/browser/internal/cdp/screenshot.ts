import type { DebuggerTransport } from './transport.ts';

/** A PNG of the visible area or of the whole page. */
export async function screenshot(transport: DebuggerTransport, fullPage: boolean): Promise<Buffer> {
  const area = fullPage ? { clip: await wholePage(transport), captureBeyondViewport: true } : {};
  const { data } = await transport.send('Page.captureScreenshot', { format: 'png', ...area });
  return Buffer.from(data, 'base64');
}

async function wholePage(transport: DebuggerTransport) {
  const { cssContentSize } = await transport.send('Page.getLayoutMetrics');
  return { x: 0, y: 0, width: Math.ceil(cssContentSize.width), height: Math.ceil(cssContentSize.height), scale: 1 };
}
