import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { errorMessage } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/index.ts';
import type { ToolResult } from './model-tool.ts';

// For an operator who checks what the model sees. The files hold private values, so they never go to the log.

const log = createLogger('redaction-audit');

let count = 0;
let isAnnounced = false;

export function redactionAuditEnabled(): boolean {
  return auditFolder() !== undefined;
}

/** Keeps a page without and then with its mask; both files have the same number. */
export function auditCapture(kind: 'unmasked' | 'masked', png: Uint8Array): void {
  if (!redactionAuditEnabled()) return;
  if (kind === 'unmasked') count++;
  write(`screenshot-${kind}.png`, png);
}

/** Keeps a result as the tool gave it and as the model sees it. */
export function auditToolResult(tool: string, before: ToolResult, after: ToolResult): void {
  if (!redactionAuditEnabled()) return;
  count++;
  write(`${tool}-before.txt`, textOf(before));
  write(`${tool}-after.txt`, textOf(after));
}

function auditFolder(): string | undefined {
  const setting = process.env.ZIVRA_REDACTION_AUDIT?.trim() ?? '';
  if (/^(?:0|false)?$/i.test(setting)) return undefined;
  return /^(?:1|true)$/i.test(setting) ? join(tmpdir(), 'zivra-redaction-audit') : setting;
}

function write(subject: string, content: string | Uint8Array): void {
  const folder = auditFolder();
  if (!folder) return;
  const name = `${String(count).padStart(3, '0')}-${subject}`;
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    if (!isAnnounced) log.info(`redaction audit ON -> ${folder}`);
    isAnnounced = true;
    // A file that is already there could be readable by others, or lead elsewhere.
    rmSync(join(folder, name), { force: true });
    writeFileSync(join(folder, name), content, { flag: 'wx', mode: 0o600 });
  } catch (error) {
    log.warn(`audit write failed (${name}): ${errorMessage(error)}`);
  }
}

function textOf({ content }: ToolResult): string {
  return content
    .map((part) => (part.type === 'text' ? part.text : `[image ${part.data.length} base64 chars]`))
    .join('\n');
}
