import type { IceServer } from '../../shared/live-view-host.ts';

const REFRESH_MARGIN_MS = 600_000;
const MAX_TTL_MS = 7_200_000;
const MAX_SKEW_MS = 300_000;
const FAILURE_BACKOFF_MS = 60_000;
const ATTEMPTS = 2;

export interface TurnCredentials {
  iceServers: IceServer[];
  /** 0 for what never has to be fetched again. */
  expiresAt: number;
}

/** The servers over which a phone can get a video where there is no direct way. Without them it may still find one. */
export class TurnCredentialCache {
  readonly #issue: () => Promise<TurnCredentials>;
  readonly #fallback: TurnCredentials;
  readonly #now: () => number;
  #cached: TurnCredentials | null = null;
  #pending: Promise<TurnCredentials> | null = null;
  /** What was asked for under an earlier number is not kept. */
  #generation = 0;
  #retryAfter = 0;

  /** `stunUrl`: of a free server that tells a computer its own address. */
  constructor(issue: () => Promise<TurnCredentials>, stunUrl: string | null, now: () => number = Date.now) {
    this.#issue = issue;
    this.#fallback = { iceServers: stunUrl ? [{ urls: [stunUrl] }] : [], expiresAt: 0 };
    this.#now = now;
  }

  /** Never fails. */
  async get(): Promise<TurnCredentials> {
    if (this.#cached && this.#cached.expiresAt - REFRESH_MARGIN_MS > this.#now()) return this.#cached;
    if (this.#pending) return this.#pending;
    if (this.#now() < this.#retryAfter) return this.#fallback;
    this.#cached = null;
    const pending = this.#refresh(this.#generation).finally(() => {
      if (this.#pending === pending) this.#pending = null;
    });
    this.#pending = pending;
    return pending;
  }

  clear(): void {
    this.#generation++;
    this.#cached = null;
    this.#pending = null;
    this.#retryAfter = 0;
  }

  async #refresh(generation: number): Promise<TurnCredentials> {
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      const startedAt = this.#now();
      const issued = await this.#issue().catch(() => null);
      if (generation !== this.#generation) return this.#fallback;
      const latest = startedAt + MAX_TTL_MS;
      if (!issued || !(issued.expiresAt <= latest + MAX_SKEW_MS)) continue;
      const expiresAt = Math.min(issued.expiresAt, latest);
      if (expiresAt - REFRESH_MARGIN_MS <= this.#now()) continue;
      this.#cached = { iceServers: issued.iceServers, expiresAt };
      return this.#cached;
    }
    this.#retryAfter = this.#now() + FAILURE_BACKOFF_MS;
    return this.#fallback;
  }
}
