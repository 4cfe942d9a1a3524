import { renderSVG } from 'uqr';

/** As the address of an image that scales to any size. */
export function renderQrSvgDataUrl(text: string): string {
  const svg = renderSVG(text, { ecc: 'M', pixelSize: 4, border: 1 });
  return `data:image/svg+xml;base64,${Buffer.from(svg).toString('base64')}`;
}
