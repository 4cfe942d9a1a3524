import { createStore } from 'zustand/vanilla';
import type { ImageCheckResult } from '../../../src/shared/platform-contracts/image-check.ts';
import { COPY_LIMIT_BYTES } from '../../workspace/copy-file.ts';
import {
  type AttachmentItem,
  type AttachmentList,
  addAttachment,
  attachmentKind,
  dropAttachments,
  forgetRemovedAttachment,
  isImageName,
  NO_ATTACHMENTS,
  pasteAsFile,
  removeAttachment,
  restoreAttachment,
  setAttachmentCheck,
  stalePreviews,
  textExcerpt,
} from './attached-files.ts';
import { IMAGE_CHECK_CHECKING, IMAGE_CHECK_FAILED } from './image-check.ts';

interface AddRequest {
  file: File;
  pasted?: { text: string };
}

/** A file of a running add. */
export interface PendingAttachment {
  id: string;
  name: string;
}

interface TrayState {
  list: AttachmentList;
  adding: PendingAttachment[];
  /** Those that the user can try again. */
  failed: AddRequest[];
  /** The names of those that no other try would add. */
  tooLarge: string[];
  /** Says what can be undone; a new id shows it anew. */
  toast: { id: number; message: string } | null;
}

export interface TrayDeps {
  /** Copies a file to the virtual disk and gives its path there. */
  copy(file: File): Promise<string>;
  check(path: string): Promise<ImageCheckResult>;
}

/** The files of one message. Every change is a step on the latest state, since adds and checks end in any order. */
export class AttachmentTray {
  readonly state = createStore<TrayState>(() => {
    return { list: NO_ATTACHMENTS, adding: [], failed: [], tooLarge: [], toast: null };
  });
  readonly #deps: TrayDeps;
  readonly #previews = new Set<string>();
  #toasts = 0;
  #isClosed = false;

  constructor(deps: TrayDeps) {
    this.#deps = deps;
  }

  /** Forgets all, also what the page holds of the images. */
  close(): void {
    this.#isClosed = true;
    this.state.setState(this.state.getInitialState());
    for (const preview of this.#previews) URL.revokeObjectURL(preview);
    this.#previews.clear();
  }

  add(files: Iterable<File>): Promise<void> {
    this.dismissTooLarge(); // the user chooses others instead
    return this.#addAll(Array.from(files, (file) => ({ file })));
  }

  /** Whether the text became a file. A shorter one belongs into the field. */
  paste(text: string): boolean {
    const name = pasteAsFile(text)?.name;
    if (!name) return false;
    void this.#addAll([{ file: new File([text], name, { type: 'text/plain' }), pasted: { text } }]);
    return true;
  }

  retry(): Promise<void> {
    return this.#addAll(this.state.getState().failed);
  }

  dismissError(): void {
    this.state.setState({ failed: [] });
  }

  dismissTooLarge(): void {
    this.state.setState({ tooLarge: [] });
  }

  remove(path: string): void {
    const { list } = this.state.getState();
    const next = removeAttachment(list, path);
    if (next === list) return;
    this.#change(() => next);
    this.#toasts += 1;
    this.state.setState({ toast: { id: this.#toasts, message: `Removed ${next.removed!.item.name}` } });
  }

  restore(): void {
    this.#change(restoreAttachment);
    this.state.setState({ toast: null });
  }

  dismissToast(): void {
    this.#change(forgetRemovedAttachment);
    this.state.setState({ toast: null });
  }

  /** The text of a file that was pasted; the file goes. */
  takeText(path: string): string | undefined {
    const item = this.state.getState().list.items.find((it) => it.path === path);
    if (item?.pasted) this.#change((list) => dropAttachments(list, [path]));
    return item?.pasted?.text;
  }

  clearSent(paths: string[]): void {
    this.#change((list) => dropAttachments(list, paths));
  }

  async #addAll(requests: AddRequest[]): Promise<void> {
    const batch = requests.map((request) => ({ request, id: crypto.randomUUID() }));
    this.state.setState(({ adding, failed }) => ({
      adding: [...adding, ...batch.map(({ id, request }) => ({ id, name: request.file.name }))],
      failed: failed.filter((it) => !requests.includes(it)),
    }));
    for (const { id, request } of batch) {
      const item = await this.#copy(request).catch(() => null);
      if (this.#isClosed) return;
      if (item) this.#change((list) => addAttachment(list, item));
      else this.#refuse(request);
      this.state.setState(({ adding }) => ({ adding: adding.filter((it) => it.id !== id) }));
      if (item?.check) void this.#check(item.path);
    }
  }

  #refuse(request: AddRequest): void {
    const { name, size } = request.file;
    this.state.setState(({ failed, tooLarge }) =>
      size > COPY_LIMIT_BYTES ? { tooLarge: [...tooLarge, name] } : { failed: [...failed, request] },
    );
  }

  async #copy({ file, pasted }: AddRequest): Promise<AttachmentItem> {
    const { name, type, size } = file;
    const path = await this.#deps.copy(file);
    const excerpt = await textExcerpt(file);
    const kind = attachmentKind(name, type);
    return {
      ...{ name, path, type, size, excerpt, kind },
      ...(kind === 'image' && { preview: this.#preview(file) }),
      ...(pasted && { pasted }),
      ...(isImageName(name) && { check: IMAGE_CHECK_CHECKING }),
    };
  }

  #preview(file: File): string {
    const preview = URL.createObjectURL(file);
    this.#previews.add(preview);
    return preview;
  }

  async #check(path: string): Promise<void> {
    const result = await this.#deps.check(path).catch(() => IMAGE_CHECK_FAILED);
    this.#change((list) => setAttachmentCheck(list, path, result));
  }

  #change(step: (list: AttachmentList) => AttachmentList): void {
    this.state.setState(({ list }) => ({ list: step(list) }));
    for (const preview of stalePreviews(this.#previews, this.state.getState().list)) {
      URL.revokeObjectURL(preview);
      this.#previews.delete(preview);
    }
  }
}
