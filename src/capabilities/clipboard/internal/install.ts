import type { ModuleContext } from '../../../platform/context/index.ts';
import { type Entry, EntryError, entryFactory } from '../../../platform/registry/index.ts';
import { clipboardContracts } from '../../../shared/sdk/index.ts';
import { CLIPBOARD_CONNECTION } from '../connector.ts';

const MAX_BYTES = 64 * 1024;

export interface ClipboardPort {
  /** No more than so many characters of it. */
  readText(maxLength: number): Promise<string>;
  writeText(text: string): Promise<void>;
}

/** A test leaves the text that the user has copied alone. */
export function install(ctx: ModuleContext, clipboard: ClipboardPort): { close(): void } {
  const memory = ctx.testMode && new MemoryClipboard();
  ctx.testMode?.onReset(() => memory?.writeText(''));
  const registered = ctx.entries.cap.register(clipboardEntries(memory ?? clipboard));
  return { close: () => registered.unregister() };
}

class MemoryClipboard implements ClipboardPort {
  #text = '';

  async readText(): Promise<string> {
    return this.#text;
  }

  async writeText(text: string): Promise<void> {
    this.#text = text;
  }
}

const entry = entryFactory(clipboardContracts, { owner: 'clipboard', sandbox: ['app-view', 'app-script'] });
const connection = () => CLIPBOARD_CONNECTION.id;

export function clipboardEntries(clipboard: ClipboardPort): Entry[] {
  return [
    entry('clipboard.readText', {
      access: { action: 'clipboard.read', connection },
      async read() {
        const text = await clipboard.readText(MAX_BYTES + 1).catch(() => {
          throw new EntryError('unavailable', 'The desktop clipboard could not be read.');
        });
        const bytes = Buffer.byteLength(text);
        if (bytes > MAX_BYTES) throw new EntryError('unavailable', 'Copied text exceeds the 64 KiB limit.');
        return { text, bytes };
      },
    }),
    entry('clipboard.writeText', {
      access: { action: 'clipboard.write', connection },
      async run({ text }) {
        const bytes = Buffer.byteLength(text);
        if (bytes > MAX_BYTES || text.includes('\0')) {
          throw new EntryError('invalid_args', 'Use plain text within 64 KiB without NUL characters.');
        }
        await clipboard.writeText(text).catch(() => {
          throw new EntryError('unavailable', 'Text could not be copied to the desktop clipboard.');
        });
        return { written: true, bytes };
      },
    }),
  ];
}
