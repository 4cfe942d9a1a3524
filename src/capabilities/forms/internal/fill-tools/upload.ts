import { errorMessage } from '../../../../shared/error-message.ts';
import type { BrowserBridge } from '../browser-bridge.port.ts';
import { createPrivateLogger } from '../private-log.ts';

const UPLOAD_ROLES = ['button', 'textbox', 'link'];

const log = createPrivateLogger('fill');

/** Attaches a file to a control, or to the one that a field or a section of this name has for it. */
export async function uploadTo(
  bridge: BrowserBridge,
  { field, path, ref }: { field: string; path: string; ref?: number | undefined },
): Promise<void> {
  log.debug(`upload: field=${field} pathLen=${path.length}`); // a path can hold the user's name
  const candidates = ref === undefined ? await bridge.resolveByNameAll(field, UPLOAD_ROLES) : [ref];
  if (candidates.length === 0) throw new Error(`no file/upload control named ${JSON.stringify(field)} on the page`);
  const tags = await Promise.all(candidates.map((id) => bridge.tagName(id).catch(() => '')));
  try {
    await bridge.upload(candidates[Math.max(0, tags.indexOf('INPUT'))]!, [path]);
  } catch (error) {
    log.error(`upload failed: field=${field}:`, errorMessage(error));
    throw error;
  }
  log.debug(`upload ok: field=${field}`);
}
