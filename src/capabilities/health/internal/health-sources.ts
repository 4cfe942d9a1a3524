import type { AccessService } from '../../../platform/access/index.ts';
import {
  type CompanionAuthority,
  type CompanionLease,
  HEALTH_SOURCE_LIMITS,
  HEALTH_SOURCE_OPERATIONS,
  type HealthDailyResult,
  type HealthSharingStatus,
  type RemoteSessionRegistry,
} from '../../../platform/ingress/remote/index.ts';
import { EntryError, type EntryErrorCode, type Invocation } from '../../../platform/registry/index.ts';
import { HealthSource } from './health-source.ts';

export const HEALTH_RESOURCE_LIMITS = { sources: 32, pollMs: 2_000, staleMs: 5_000 };

const ACTION = 'apple-health.read';
const MAX_INPUT_BYTES = 8_192;
/** Refusals of a phone that reach the caller; after the others its sharing has to be asked for again. */
const PASSED_ON: readonly string[] = ['denied', 'rate_limited', 'invalid_args'];

export interface DailyInput {
  types: HealthSharingStatus['types'];
  fromUnixMs: number;
  toUnixMs: number;
}

/** The phones that share health data. Nothing of it is kept here: each read is a question to the phone. */
export class HealthSources {
  readonly #access: AccessService;
  readonly #sessions: RemoteSessionRegistry;
  readonly #now: () => number;
  /** By the installation id of the phone. */
  readonly #sources = new Map<string, HealthSource>();
  readonly #setAside = new WeakSet<CompanionLease>();
  #isClosed = false;

  constructor(access: AccessService, sessions: RemoteSessionRegistry, now = () => performance.now()) {
    this.#access = access;
    this.#sessions = sessions;
    this.#now = now;
  }

  /** Finds the phones and asks those that were not asked for a while. Waits for no answer. */
  refresh(): void {
    if (this.#isClosed) return;
    const leases = this.#sessions
      .list()
      .filter((lease) => lease.identity.minor >= HEALTH_SOURCE_LIMITS.since && !this.#setAside.has(lease))
      .slice(0, HEALTH_RESOURCE_LIMITS.sources);
    for (const source of [...this.#sources.values()]) if (!leases.includes(source.lease)) this.#remove(source);
    for (const lease of leases) if (lease.isLive()) this.#look(this.#sourceOf(lease));
  }

  /** What the phone said last, while that is fresh. */
  status(invocation: Invocation | undefined): HealthSharingStatus {
    return structuredClone(this.#admitted(invocation).status);
  }

  async read(input: DailyInput, invocation: Invocation | undefined): Promise<HealthDailyResult> {
    const { source, status } = this.#admitted(invocation);
    if (source.work) throw new EntryError('rate_limited');
    const args = dailyArgs(input, status);
    const { epoch } = source;
    const signal = AbortSignal.any([invocation!.signal, epoch, source.lifetime]);
    const isLive = () => !signal.aborted && invocation!.isLive() && this.#isCurrent(source) && source.isOwned();
    if (!isLive()) throw new EntryError('unauthorized');
    source.work = 'read';
    try {
      return await this.#ask(source, args, { signal, isLive });
    } finally {
      source.work = null;
    }
  }

  /** Of a test: a phone counts again with its next session. */
  reset(): void {
    for (const source of [...this.#sources.values()]) {
      this.#setAside.add(source.lease);
      this.#remove(source);
    }
  }

  close(): void {
    this.#isClosed = true;
    for (const source of [...this.#sources.values()]) this.#remove(source);
  }

  #sourceOf(lease: CompanionLease): HealthSource {
    const { phoneInstallationId } = lease.identity;
    const known = this.#sources.get(phoneInstallationId);
    if (known) return known;
    const source = new HealthSource(lease, this.#access);
    this.#sources.set(phoneInstallationId, source);
    lease.signal.addEventListener('abort', () => this.#remove(source), { signal: source.lifetime });
    return source;
  }

  #look(source: HealthSource): void {
    if (!this.#isCurrent(source)) this.#remove(source);
    else if (source.work !== 'read') this.#ageOrProbe(source, this.#now());
  }

  #ageOrProbe(source: HealthSource, now: number): void {
    if (now - source.checkedAt >= HEALTH_RESOURCE_LIMITS.staleMs) source.invalidate();
    if (!source.work && now - source.probedAt >= HEALTH_RESOURCE_LIMITS.pollMs) void this.#probe(source);
  }

  async #probe(source: HealthSource): Promise<void> {
    source.work = 'status';
    source.probedAt = this.#now();
    const authority = { signal: source.lifetime, isLive: () => this.#isCurrent(source) };
    try {
      const answer = await source.lease.request(HEALTH_SOURCE_OPERATIONS.status, {}, authority);
      if (!this.#isCurrent(source)) return;
      const isSound = answer.ok && HEALTH_SOURCE_OPERATIONS.status.acceptsResult(answer.data);
      if (isSound) this.#accept(source, answer.data as HealthSharingStatus);
      else source.invalidate();
    } catch {
      if (this.#isCurrent(source)) source.invalidate();
    } finally {
      source.work = null;
    }
  }

  #accept(source: HealthSource, status: HealthSharingStatus): void {
    const last = source.status;
    if (last && status.revision < last.revision) {
      source.invalidate(); // an old answer, or a phone that was restored
      return;
    }
    if (last?.revision !== status.revision || last.types.join() !== status.types.join()) source.invalidate();
    source.status = structuredClone(status);
    source.checkedAt = this.#now();
    if (status.sharing) source.offer();
    else source.invalidate();
  }

  #admitted(invocation: Invocation | undefined): { source: HealthSource; status: HealthSharingStatus } {
    const resource = invocation?.resource;
    if (resource?.action !== ACTION || invocation!.signal.aborted || !invocation!.isLive()) {
      throw new EntryError('unauthorized');
    }
    const source = [...this.#sources.values()].find(({ id }) => id === resource.connectionId);
    if (!source || !this.#isCurrent(source) || !source.isOffered || !source.status?.sharing) {
      throw new EntryError('unavailable');
    }
    if (this.#now() - source.checkedAt >= HEALTH_RESOURCE_LIMITS.staleMs) {
      if (source.work !== 'read') source.invalidate();
      throw new EntryError('unavailable');
    }
    if (!source.isOwned()) throw new EntryError('unauthorized');
    return { source, status: source.status };
  }

  async #ask(source: HealthSource, args: object, authority: CompanionAuthority): Promise<HealthDailyResult> {
    const answer = await source.lease.request(HEALTH_SOURCE_OPERATIONS.daily, args, authority);
    if (!authority.isLive()) throw new EntryError('unavailable');
    if (!answer.ok) {
      if (answer.code !== 'rate_limited' && answer.code !== 'invalid_args') source.invalidate();
      throw new EntryError(PASSED_ON.includes(answer.code) ? (answer.code as EntryErrorCode) : 'unavailable');
    }
    if (!HEALTH_SOURCE_OPERATIONS.daily.acceptsResult(answer.data, args)) {
      source.invalidate();
      throw new EntryError('unavailable');
    }
    source.checkedAt = this.#now();
    return answer.data;
  }

  #isCurrent(source: HealthSource): boolean {
    const { lease, lifetime } = source;
    const isStored = this.#sources.get(lease.identity.phoneInstallationId) === source;
    return !this.#isClosed && !lifetime.aborted && isStored && lease.isLive();
  }

  #remove(source: HealthSource): void {
    const { phoneInstallationId } = source.lease.identity;
    if (this.#sources.get(phoneInstallationId) !== source) return;
    this.#sources.delete(phoneInstallationId);
    source.end();
  }
}

/** With the revision of the sharing that the caller knows, so that the phone notices a change. */
function dailyArgs(input: DailyInput, { types, revision }: HealthSharingStatus): object {
  if (!input.types.every((type) => types.includes(type))) throw new EntryError('denied');
  const text = JSON.stringify(input);
  const args = { ...JSON.parse(text), revision };
  const isSound = Buffer.byteLength(text) <= MAX_INPUT_BYTES && HEALTH_SOURCE_OPERATIONS.daily.acceptsArgs(args);
  if (!isSound) throw new EntryError('invalid_args');
  return args;
}
