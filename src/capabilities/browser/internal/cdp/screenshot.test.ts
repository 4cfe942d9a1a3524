/*
 * Takes a screenshot of a page full of noise in a real browser and checks the size of the picture.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestPages } from '../../../../shell/chromium/testing/pages.ts';
import { openTestBridge } from '../../testing.ts';

/**
 * Random colours hardly compress, which makes the PNG large. Every fourth byte is the alpha value
 * and stays at 255, so the noise is opaque.
 */
const NOISE = `<body style="margin: 0"><canvas width="1600" height="1200" style="display: block"></canvas><script>
  const context = document.querySelector('canvas').getContext('2d');
  const image = context.createImageData(1600, 1200);
  for (let at = 0; at < image.data.length; at++) image.data[at] = at % 4 === 3 ? 255 : Math.random() * 256;
  context.putImageData(image, 0, 0);
</script>`;

test('a picture that is too large for some models is taken at half its size', async () => {
  const shell = await startTestPages((_request, response) => response.end(NOISE));
  const page = shell.openPage();
  const bridge = await openTestBridge(page);
  await bridge.navigate(shell.site);
  const png = await bridge.screenshot();
  // A PNG holds its width at byte 16 and its height at byte 20, both big-endian. Half of 1600 by
  // 1200 is 800 by 600.
  assert.deepEqual([png.readUInt32BE(16), png.readUInt32BE(20)], [800, 600]);
  await bridge.close();
  await shell.close();
});
