/*
 * Takes a stored request through choosing a phone, asking for access and copying the file's bytes
 * into a transfer that waits for that phone. `send` creates the request and then goes the way of
 * `retry`, which shares one running attempt among callers of the same request. An attempt ends
 * with a problem or null, which is stored; `get` then builds the view from the request, its
 * transfer and the phones as they are now. Checks made before access is asked for are repeated
 * after it, because phones, policy and file may change during the wait.
 */
import type { Static } from 'typebox';
import { filesystemConnection } from '../../capabilities/filesystem/index.ts';
import type { AccessService } from '../../platform/access/index.ts';
import { CHAT_APP_ID, ChatFileRequests, ChatFileTransfers, type FileRequest } from '../../platform/chat/index.ts';
import type { Connection } from '../../platform/db/index.ts';
import type { Confirm, DesktopDispatcher } from '../../platform/ingress/ipc/index.ts';
import { phoneLabel, type RemoteAccessSlot } from '../../platform/ingress/remote/index.ts';
import { createLogger } from '../../platform/logging/index.ts';
import { type EntryCaller, EntryError, isLiveCaller } from '../../platform/registry/index.ts';
import { mountForPath, type VirtualFileSystem } from '../../platform/vfs/index.ts';
import type { FileSendProblem, FileSendView, fileSendArgs } from '../../shared/chat/file-send.ts';
import { cut, cutStart } from '../../shared/cut.ts';
import { errorKind } from '../../shared/error-message.ts';
import { anyChange } from '../../shared/listeners.ts';
import { CHAT_FILE_LIMITS, type VfsEntry } from '../../shared/sdk/index.ts';

const log = createLogger('chat-files');

const MAX_PHONES = 32;
const MAX_NAME = 2_048;
const MAX_SENT_NAME = 200;
/**
 * A Map rather than a plain object, so that an extension such as `constructor` finds nothing. Keys
 * are lower case, as `mediaType` lowers what it looks up.
 */
const MEDIA_TYPES: ReadonlyMap<string | undefined, string> = new Map([
  ['md', 'text/markdown'],
  ['txt', 'text/plain'],
  ['json', 'application/json'],
  ['csv', 'text/csv'],
  ['pdf', 'application/pdf'],
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
]);
/** What a refusal on the way means for the file. */
const PROBLEMS: Partial<Record<EntryError['code'], FileSendProblem>> = {
  invalid_args: 'source_changed',
  not_found: 'source_changed',
  rate_limited: 'limit',
  denied: 'access',
  unauthorized: 'access',
};

/**
 * Problems that a change of the phones can lift without a new attempt. `#problemOf` ignores them
 * once a transfer exists and its phone can be reached.
 */
const PHONE_PROBLEMS: readonly FileSendProblem[] = ['unpaired', 'target_removed', 'remote_off'];

/** For whom the file is read. The owner, who tries again, needs none of it. */
export interface SendAttempt {
  caller?: EntryCaller | undefined;
  signal?: AbortSignal | undefined;
  /** Asks the user whether the file may be read. */
  confirm?: Confirm | undefined;
}

interface SenderDeps {
  db: Connection;
  files: Pick<VirtualFileSystem, 'snapshotFile'>;
  access: Pick<AccessService, 'available' | 'check' | 'policyVersion'>;
  dispatcher: Pick<DesktopDispatcher, 'call'>;
  remoteAccess: Pick<RemoteAccessSlot, 'fileTargets' | 'isRemoved' | 'onChange'>;
  redact(text: string): string;
}

/** Brings a file of the virtual disk to a phone, as soon as pairing and access allow it. */
export class ChatFileSender {
  readonly transfers: ChatFileTransfers;
  readonly #deps: SenderDeps;
  readonly #requests: ChatFileRequests;
  /** By request. Whoever tries again meanwhile waits for the same. */
  readonly #inFlight = new Map<string, Promise<FileSendView>>();

  constructor(deps: SenderDeps) {
    this.#deps = deps;
    const isRemoved = (phone: string) => deps.remoteAccess.isRemoved(phone);
    this.#requests = new ChatFileRequests(deps.db, isRemoved);
    this.transfers = new ChatFileTransfers(deps.db, isRemoved);
  }

  /** Fails only before the request is stored. From then on, whatever goes wrong is in the view. */
  async send(runId: string, callId: string, input: Static<typeof fileSendArgs>, attempt: SendAttempt) {
    mountForPath(input.path); // refuses what lies outside
    // Checked before the request is created, so a cancelled run leaves none behind.
    this.#assertLive(attempt);
    const { conversation_id, id } = this.#requests.create(runId, callId, input);
    return this.retry(conversation_id, id, input.phoneId, attempt);
  }

  async retry(
    conversationId: string,
    id: string,
    phoneId?: string | null,
    attempt: SendAttempt = {},
  ): Promise<FileSendView> {
    const request = this.#requests.get(conversationId, id);
    // A phone that was selected comes before one that was asked for. Naming the bound phone again
    // is allowed, naming another is refused.
    const bound = request.selected_target ?? request.requested_target;
    if (phoneId && bound && phoneId !== bound) {
      throw new EntryError('invalid_args', 'Retry cannot change the phone. Start a new file request.');
    }
    let running = this.#inFlight.get(id);
    if (!running) {
      // Nothing awaits between the lookup and the `set`, so two callers cannot both start. Whoever
      // joins gets the result of the first, and its own phone and attempt are not used.
      running = this.#perform(request, phoneId ?? null, attempt).finally(() => this.#inFlight.delete(id));
      this.#inFlight.set(id, running);
    }
    return running;
  }

  get(conversationId: string, id: string): FileSendView {
    const request = this.#requests.get(conversationId, id);
    const receipt = this.#receipt(request);
    const { phones } = this.#deps.remoteAccess.fileTargets();
    const target = request.selected_target ?? request.requested_target;
    const problem = this.#problemOf(request);
    // Cut after redaction, because a placeholder can be longer than what it replaces: in the tests
    // the 6 characters of `Ada.MD` become 21.
    const name = cut(this.#deps.redact(receipt?.name ?? fileName(request.source_path)), MAX_NAME);
    return {
      ...{ id, conversationId, messageId: request.message_id, callId: request.call_id, name, problem },
      state: receipt?.state === 'received' ? 'received' : receipt && problem === null ? 'queued' : 'failed',
      target: request.selected_target && phoneLabel(request.selected_target),
      phones: target === null ? phones.slice(0, MAX_PHONES) : [],
      receipt: receipt && withoutName(receipt),
    };
  }

  onChange(listener: () => void): () => void {
    return anyChange(this.#requests, this.transfers, this.#deps.remoteAccess)(listener);
  }

  /**
   * Finds the transfer by the run, call and key under which `#queue` stored it; before that there
   * is none.
   */
  #receipt({ run_id, call_id, request_key }: FileRequest) {
    return this.transfers.forRequest(run_id, call_id, request_key);
  }

  /** For a file that waits for its phone, only what holds now counts of whether the phone can come. */
  #problemOf(request: FileRequest): FileSendProblem | null {
    const receipt = this.#receipt(request);
    // Without a transfer the stored problem is all there is to tell.
    if (!receipt) return request.problem;
    if (receipt.state === 'received') return null;
    const { ready, phones } = this.#deps.remoteAccess.fileTargets();
    if (!phones.some(({ id }) => id === request.selected_target)) return 'target_removed';
    if (!ready) return 'remote_off';
    // A stored `remote_off` counts as null here, since the phone was just found ready, while a
    // stored `access` remains.
    return request.problem && PHONE_PROBLEMS.includes(request.problem) ? null : request.problem;
  }

  async #perform(request: FileRequest, phoneId: string | null, attempt: SendAttempt): Promise<FileSendView> {
    const { conversation_id: conversationId, id } = request;
    // A received file is final: no new attempt, no admission, and the stored problem stays as it
    // is.
    if (this.#receipt(request)?.state !== 'received') {
      const problem = await this.#attempt(request, phoneId, attempt);
      // A null is stored as well, and so clears the problem of an earlier attempt.
      this.#requests.setProblem(conversationId, id, problem);
    }
    return this.get(conversationId, id);
  }

  async #attempt(request: FileRequest, phoneId: string | null, attempt: SendAttempt): Promise<FileSendProblem | null> {
    const { conversation_id: conversationId, id } = request;
    const { ready, phones } = this.#deps.remoteAccess.fileTargets();
    const only = phones.length === 1 ? phones[0]!.id : null;
    // The binding comes first, then the phone requested, then the one named in this retry, then
    // the sole paired one. With two phones and none named this is null, which asks the owner to
    // choose.
    const target = request.selected_target ?? request.requested_target ?? phoneId ?? only;
    if (phones.length === 0) return 'unpaired';
    if (!target) return 'choose_phone';
    if (!phones.some((it) => it.id === target)) return 'target_removed';
    // Bound before the check for remote access, so a request that fails with `remote_off` already
    // has its phone and cannot move to another.
    const bound = this.#requests.select(conversationId, id, target);
    if (!ready) return 'remote_off';
    try {
      return await this.#queue(bound, target, attempt);
    } catch (error) {
      // Throws when the request is gone, and that error leaves the attempt instead of becoming a
      // problem.
      this.#requests.get(conversationId, id); // with its answer gone, there is nobody to tell
      if (error instanceof EntryError) return PROBLEMS[error.code] ?? 'unavailable';
      log.warn(`file not queued (${errorKind(error)})`);
      return 'unavailable';
    }
  }

  /** Access is asked for once, for the whole file, and must hold until it is queued. */
  async #queue(request: FileRequest, target: string, attempt: SendAttempt): Promise<FileSendProblem | null> {
    const { access, dispatcher, files, remoteAccess } = this.#deps;
    const { source_path: path, source_revision: revision } = request;
    // Taken before the question, so that a policy change while the user decides is noticed
    // afterwards.
    const policyVersion = access.policyVersion();
    this.#assertLive(attempt);
    // Goes through the dispatcher as a call of the chat app, which may ask the user. It returns
    // the entry; the bytes are read further down under the same admission.
    const answer = await dispatcher.call(
      { bridge: 'cap', appId: CHAT_APP_ID, name: 'fs.stat', args: { path } },
      attempt.confirm,
      attempt.signal,
      attempt.caller,
    );
    // Codes in an answer are sorted more coarsely than thrown ones: a `not_found` answered here is
    // `unavailable`, while one thrown becomes `source_changed`.
    if (!answer.ok) return answer.code === 'denied' || answer.code === 'unauthorized' ? 'access' : 'unavailable';
    this.#assertLive(attempt);
    // Throws if the request was removed during the wait, before anything is stored for it.
    this.#requests.get(request.conversation_id, request.id);
    const { ready, phones } = remoteAccess.fileTargets();
    if (!phones.some((it) => it.id === target)) return 'target_removed';
    if (!ready) return 'remote_off';
    const { id: mount } = filesystemConnection(mountForPath(path));
    // Any change of the policy counts, even one that leaves reading allowed, because the admission
    // was given under the old version.
    const mayRead = () =>
      access.policyVersion() === policyVersion && access.check(CHAT_APP_ID, mount, 'fs.read') !== 'off';
    if (!mayRead()) return 'access';
    // Comes before the file is compared, since the transfer holds its own bytes and a later change
    // of the source does not concern it.
    if (this.#receipt(request)) return null; // it waits for its phone already
    const { entry } = answer.result as { entry: VfsEntry | null };
    // A missing entry, a folder and another revision all mean that this is not the file that was
    // requested.
    if (entry?.kind !== 'file' || entry.revision !== revision) return 'source_changed';
    if (entry.size > CHAT_FILE_LIMITS.bytes) return 'too_large';
    // Asks for exactly the admitted revision and passes the limit along, so the copy does not rest
    // on the size in the entry alone.
    const { bytes } = files.snapshotFile(path, revision, CHAT_FILE_LIMITS.bytes);
    this.#assertLive(attempt);
    if (!mayRead()) return 'access';
    const name = fileName(path);
    // Stores the real name for the phone; redaction happens in `get`, for the view.
    this.transfers.enqueue({
      ...{ runId: request.run_id, callId: request.call_id, requestKey: request.request_key },
      ...{ targetFingerprint: target, path, revision, name, mediaType: mediaType(name), bytes },
    });
    return null;
  }

  #assertLive({ signal, caller }: SendAttempt): void {
    // A missing signal or caller does not count against an attempt, which lets the owner retry
    // with neither. The chat app must be available in either case.
    const isLive = !signal?.aborted && (!caller || isLiveCaller(caller)) && this.#deps.access.available(CHAT_APP_ID);
    // Thrown to the caller from `send`, but turned into the problem `access` when it happens
    // within `#queue`.
    if (!isLive) throw new EntryError('unauthorized');
  }
}

/** A phone takes shorter names than the virtual disk. The end stays, which tells the kind of the file. */
function fileName(path: string): string {
  // Empty parts are skipped, so a trailing slash does not give an empty name. Composing the
  // characters first makes the cut count the final form.
  const name = path.split('/').findLast(Boolean)?.normalize('NFC') ?? 'file';
  return cutStart(name, MAX_SENT_NAME);
}

function mediaType(name: string): string {
  // Takes what follows the last dot. Without a dot the key is undefined, which the map lacks, so
  // the general type is used.
  return MEDIA_TYPES.get(/\.([^.]*)$/.exec(name)?.[1]?.toLowerCase()) ?? 'application/octet-stream';
}

/**
 * The receipt carries the name unredacted, while the view has a redacted one of its own, so it is
 * left out here. Fields are picked one by one, and a new one must be added to reach the view.
 */
function withoutName({ id, size, sha256, state, createdAt, receivedAt }: NonNullable<FileSendView['receipt']>) {
  return { id, size, sha256, state, createdAt, receivedAt };
}
