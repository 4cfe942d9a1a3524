import { ZIVRA_CONNECTION } from '../../capabilities/app-control/index.ts';
import { filesystemConnection } from '../../capabilities/filesystem/index.ts';
import type { WorkspaceService } from '../../capabilities/workspace/index.ts';
import type { AccessService } from '../../platform/access/index.ts';
import type { AppSourceReviews } from '../../platform/app-host/index.ts';
import { CHAT_APP_ID } from '../../platform/chat/index.ts';
import { EntryError } from '../../platform/registry/index.ts';
import type { SandboxService } from '../../platform/sandbox/index.ts';
import { mountForPath } from '../../platform/vfs/index.ts';
import { guarded } from '../../shared/guarded.ts';
import type { WorkspaceResource } from '../../shared/platform-contracts/workspace.ts';
import type { AppSourceReview } from '../../shared/sdk/index.ts';
import { isChatWorkspace, parseWorkspaceKey } from '../../shared/workspace-contracts.ts';
import type { Page } from '../../shell/types.ts';

export interface ChatAppPreviewsDeps {
  sources: Pick<AppSourceReviews, 'open' | 'view' | 'stop' | 'discard' | 'onChange'>;
  workspace: Pick<WorkspaceService, 'attachAppPreview' | 'closeResource' | 'snapshot'>;
  sandbox: Pick<SandboxService, 'contents'>;
  access: Pick<AccessService, 'check' | 'onChange'>;
}

interface OwnPreview {
  /** Of the chat's workspace. */
  key: string;
  /** Of the review. */
  token: string;
  /** Of the reviewed source. */
  path: string;
  viewId: string;
}

/**
 * The apps that run beside a chat while the agent writes them. Each goes with its review, and as soon as the chat may no
 * longer read the source or show anything.
 */
export class ChatAppPreviews {
  readonly #deps: ChatAppPreviewsDeps;
  /** By the id of their resource in the workspace. */
  readonly #previews = new Map<string, OwnPreview>();
  readonly #subscriptions: (() => void)[];
  readonly #closeEnded = guarded(() => {
    for (const [id, preview] of [...this.#previews]) {
      // The end of one tells of a change again.
      if (this.#previews.has(id) && !this.#isLive(preview)) this.#deps.workspace.closeResource(preview.key, id);
    }
  });

  constructor(deps: ChatAppPreviewsDeps) {
    this.#deps = deps;
    this.#subscriptions = [deps.sources.onChange(this.#closeEnded), deps.access.onChange(this.#closeEnded)];
  }

  async open(key: string, review: AppSourceReview, view: string, signal?: AbortSignal): Promise<WorkspaceResource> {
    const { sources } = this.#deps;
    const { token, path } = review;
    parseWorkspaceKey(key);
    const requireWanted = () => {
      signal?.throwIfAborted();
      if (!isChatWorkspace(key) || !this.#mayShow(path)) throw new EntryError('unauthorized');
    };
    requireWanted();
    const { viewId } = await sources.open(token, view, key);
    try {
      requireWanted();
      return this.#attach(key, review, { token, viewId, view });
    } catch (error) {
      await sources.stop(token, key);
      throw error;
    }
  }

  /** The page of a preview that the chat may still work in. */
  contents(key: string, resourceId: string): { viewId: string; page: Page } | undefined {
    const preview = this.#previews.get(resourceId);
    if (preview?.key !== key || !this.#isLive(preview)) return undefined;
    const { viewId } = preview;
    const shown = this.#deps.workspace.snapshot(key).resources.find(({ id }) => id === resourceId);
    const page = shown?.preview?.viewId === viewId && this.#deps.sandbox.contents(viewId);
    return page ? { viewId, page } : undefined;
  }

  close(): void {
    for (const unsubscribe of this.#subscriptions) unsubscribe();
    for (const [id, { key }] of [...this.#previews]) this.#deps.workspace.closeResource(key, id);
  }

  #attach(key: string, review: AppSourceReview, preview: NonNullable<WorkspaceResource['preview']>): WorkspaceResource {
    const { sources, workspace, sandbox } = this.#deps;
    const { token, viewId } = preview;
    const close = () => {
      this.#previews.delete(resource.id);
      if (sources.view(token, key)?.viewId === viewId) sources.stop(token, key).catch(() => {}); // then its review ends it
    };
    const resource = workspace.attachAppPreview(key, `Preview: ${review.name}`, preview, close);
    const isNew = !this.#previews.has(resource.id);
    if (isNew) sandbox.contents(viewId)?.on('destroyed', this.#closeEnded); // an app can also end by itself
    this.#previews.set(resource.id, { key, token, path: review.path, viewId });
    this.#endOlder(key, review);
    return resource;
  }

  /**
   * What the chat showed of the same source before it changed makes way, and so does its review: few are kept at a
   * time, and the agent itself cannot discard any.
   */
  #endOlder(key: string, { path, token }: AppSourceReview): void {
    const { sources, workspace } = this.#deps;
    for (const [id, older] of [...this.#previews]) {
      if (older.key !== key || older.path !== path || older.token === token) continue;
      workspace.closeResource(key, id);
      const isShownElsewhere = [...this.#previews.values()].some((it) => it.token === older.token);
      if (!isShownElsewhere) sources.discard(older.token).catch(() => {}); // it goes after five minutes anyway
    }
  }

  #isLive({ key, token, path, viewId }: OwnPreview): boolean {
    return this.#mayShow(path) && this.#deps.sources.view(token, key)?.viewId === viewId;
  }

  #mayShow(path: string): boolean {
    const { access } = this.#deps;
    const mount = filesystemConnection(mountForPath(path));
    return (
      access.check(CHAT_APP_ID, mount.id, 'fs.read') !== 'off' &&
      access.check(CHAT_APP_ID, ZIVRA_CONNECTION.id, 'zivra.workspace') !== 'off'
    );
  }
}
