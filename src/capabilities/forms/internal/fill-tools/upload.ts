import { errorMessage } from '../../../../shared/error-message.ts';
import type { BrowserBridge } from '../browser-bridge.port.ts';
import { createPrivateLogger } from '../private-log.ts';
import { type FillExecutionContext, instructionFor } from './fill-actions.ts';

const UPLOAD_ROLES = ['button', 'textbox', 'link'];

const log = createPrivateLogger('fill');

/** Attaches files to a control, or to the one that a field or a section of this name has for them. */
export async function uploadTo(
  bridge: BrowserBridge,
  { instructions }: FillExecutionContext,
  { field, paths, ref }: { field: string; paths: readonly string[]; ref?: number | undefined },
): Promise<void> {
  const length = paths.reduce((sum, path) => sum + path.length, 0);
  log.debug(`upload: field=${field} paths=${paths.length} pathLen=${length}`); // a path can hold the user's name
  const candidates = ref === undefined ? await bridge.resolveByNameAll(field, UPLOAD_ROLES) : [ref];
  if (candidates.length === 0) throw new Error(`no file/upload control named ${JSON.stringify(field)} on the page`);
  const tags = await Promise.all(candidates.map((id) => bridge.tagName(id).catch(() => '')));
  try {
    await bridge.upload(candidates[Math.max(0, tags.indexOf('INPUT'))]!, paths);
  } catch (error) {
    log.error(`upload failed: field=${field}:`, errorMessage(error));
    throw error;
  }
  const [path = ''] = paths;
  instructions.push(instructionFor(field, { action: 'upload', value: path, actualValue: path }));
  log.debug(`upload ok: field=${field}`);
}
