import type { AppWindow, Boxes } from '../../shell/types.ts';

/** Lets the user choose an app's ZIP file. Null when nothing was chosen; a refusal of the reader passes on. */
export async function pickAppPackage<Snapshot>(
  boxes: Pick<Boxes, 'openFile'>,
  window: AppWindow,
  readAppZip: (path: string) => Snapshot | Promise<Snapshot>,
): Promise<Snapshot | null> {
  const path = await pickZipPath(boxes, window, 'Import app');
  return path === null ? null : readAppZip(path);
}

export async function pickZipPath(
  boxes: Pick<Boxes, 'openFile'>,
  window: AppWindow,
  title: string,
): Promise<string | null> {
  const [path] = await boxes.openFile(window, { title, filters: [{ name: 'App ZIP', extensions: ['zip'] }] });
  return path ?? null;
}
