import { readAppZip } from '../../platform/app-host/index.ts';
import type { AppWindow, Boxes } from '../../shell/types.ts';

/** Lets the user choose an app's ZIP file. Null when nothing was chosen; a refusal of the package passes on. */
export async function pickAppPackage(boxes: Pick<Boxes, 'openFile'>, window: AppWindow) {
  const filters = [{ name: 'App ZIP', extensions: ['zip'] }];
  const [path] = await boxes.openFile(window, { title: 'Import app', filters });
  return path === undefined ? null : readAppZip(path);
}
