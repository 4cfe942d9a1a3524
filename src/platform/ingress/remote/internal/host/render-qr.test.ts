import assert from 'node:assert/strict';
import { test } from 'node:test';
import { renderQrSvgDataUrl } from './render-qr.ts';

// The most that a code of this size holds when a seventh of it may be unreadable.
const sizes = [
  { bytes: 362, modules: 73 },
  { bytes: 363, modules: 77 },
];

for (const { bytes, modules } of sizes) {
  test(`a text of ${bytes} bytes takes ${modules} modules a side, and a margin of one`, () => {
    const [, content = ''] = renderQrSvgDataUrl('a'.repeat(bytes)).split('data:image/svg+xml;base64,');
    const svg = Buffer.from(content, 'base64').toString();
    const side = (modules + 2) * 4;
    assert.ok(svg.startsWith(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${side} ${side}">`));
    assert.match(svg, /d="M4,4h4v4h-4z/);
  });
}
