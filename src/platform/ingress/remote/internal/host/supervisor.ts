/*
 * Keeps one connector process running and its relay connection open, and reports the state of both
 * to its host. Control runs from `start` through a fork, an opening ticket and `relay.open` to
 * 'online'. A lost connection leads back to a new ticket after a delay, a lost process to a new
 * fork. The process is known by a generation number, and whatever arrives late (a message, an
 * exit, a ticket, a timer) is dropped when its number is no longer the current one. Renewal,
 * reconnection and restart share a single timer, so setting one gives up the other.
 */
import type { ClockPort } from '../connector/clock.ts';
import { type ConnectorToMain, type MainToConnector, parseConnectorToMain } from '../connector/port-contract.ts';
import type { ConnectorChild } from '../fork-connector.ts';
import type { PhonePin } from '../sqlite/paired-phones.ts';
import { ControlError } from './control-client.ts';

export type ConnectorState =
  /** There is no process, by choice. */
  | 'stopped'
  | 'connecting'
  | 'online'
  /** Another try follows. */
  | 'offline'
  /** The computer sleeps. */
  | 'suspended'
  // These wait for the user.
  | 'failed'
  | 'replaced'
  | 'rejected';

/**
 * The sender adds `t` and `generation` itself, so whoever supplies the config cannot give a number
 * that differs from the counted one.
 */
export type ConnectorConfig = Omit<Extract<MainToConnector, { t: 'config' }>, 't' | 'generation'>;

/** What the supervisor leaves to others: the messages of phones. */
export type PhoneMessage = Extract<ConnectorToMain, { t: `${'session' | 'pair'}.${string}` }>;

const RESTARTS = { limit: 3, windowMs: 300_000, delayMs: 1_000 };
/**
 * A lease that ends in 15 minutes is renewed 11 to 12 minutes from now: 3 before its end, less up
 * to 1 of jitter.
 */
const RENEWAL = {
  beforeMs: 180_000,
  jitterMs: 60_000,
  retryMs: 15_000,
  giveUpMs: 30_000,
  pauseMs: 60_000,
  maxWaitMs: 86_400_000,
};
const RECONNECT = { floorMs: 2_000, capMs: 30_000 };
const REPLACED = 4002;
/** A new process stays configured, but waits. */
const HELD: readonly ConnectorState[] = ['replaced', 'rejected', 'suspended'];

interface SupervisorDeps {
  /**
   * It may throw. That counts as a crash and uses up one of the restarts.
   */
  spawn(): ConnectorChild;
  clock: ClockPort;
  /** From 0 to 1. */
  random?(): number;
  /**
   * Null at a fork means 'failed', with no further try until the user asks for one.
   */
  config(): ConnectorConfig | null;
  pins(): PhonePin[];
  openingTicket(): Promise<string>;
  renewalTicket(socketId: string): Promise<string>;
  onState(state: ConnectorState): void;
  onMessage(message: PhoneMessage, generation: number): void;
  /** A process, with all that belonged to it, counts no longer. */
  onGeneration(): void;
  warn(text: string): void;
}

/** Keeps the process that speaks with phones running and connected. */
export class ConnectorSupervisor {
  readonly #deps: SupervisorDeps;
  readonly #random: () => number;
  /**
   * Raised at a fork and again when the process is lost. The first process has 1, its crash makes
   * it 2, the next process has 3, so in between no process matches.
   */
  #generation = 0;
  #child: ConnectorChild | null = null;
  #state: ConnectorState = 'stopped';
  /** When the process was started anew after a crash. */
  #restarts: number[] = [];
  /**
   * Failures in a row, the exponent of the reconnect delay.
   */
  #attempts = 0;
  /**
   * Set by the first 401. A second one without a `relay.open` between them means 'rejected'.
   */
  #wasRefused = false;
  #socketId: string | null = null;
  #leaseDeadline = 0;
  /**
   * The generation an opening ticket is being fetched for. It keeps a second request from starting
   * beside the first.
   */
  #ticketFor: number | null = null;
  /** There is never more than one. */
  #cancelTimer = () => {};

  constructor(deps: SupervisorDeps) {
    this.#deps = deps;
    this.#random = deps.random ?? Math.random;
  }

  get generation(): number {
    return this.#generation;
  }

  get state(): ConnectorState {
    return this.#state;
  }

  start(): void {
    if (this.#child) return;
    // A start by hand forgives earlier crashes, so after 'failed' there are three restarts again.
    this.#restarts = [];
    this.#cancelTimer();
    this.#fork(true);
  }

  stop(): void {
    this.#end('stopped');
  }

  /**
   * With a process, the connection ends but the process stays. Without one, an 'offline' restart
   * keeps its timer and will fork a process that waits. 'stopped' and 'failed' have neither, and
   * remain as they are.
   */
  suspend(): void {
    // These two wait for the user. If they became 'suspended', waking up would connect again
    // unasked.
    if (this.#state === 'replaced' || this.#state === 'rejected') return;
    if (this.#child) {
      this.#leaveSocket();
      this.post({ t: 'disconnect' });
      this.#setState('suspended');
    } else if (this.#state === 'offline') this.#setState('suspended');
  }

  resume(): void {
    if (this.#state !== 'suspended') return;
    if (this.#child) this.reconnect();
    else this.#setState('offline'); // its restart connects
  }

  /** After what waits for the user. */
  reconnect(): void {
    if (!this.#child) {
      this.start();
      return;
    }
    this.#forgetFailures();
    this.#connect(this.#generation);
  }

  post(message: MainToConnector): void {
    this.#child?.post(message);
  }

  #fork(isConnecting: boolean): void {
    const config = this.#deps.config();
    if (!config) {
      this.#setState('failed');
      return;
    }
    // Raised before the spawn, so that a spawn that throws has its own number to report to
    // `#exited`.
    const generation = ++this.#generation;
    let child: ConnectorChild;
    try {
      child = this.#deps.spawn();
    } catch {
      this.#exited(generation); // tried again like one that has crashed
      return;
    }
    this.#child = child;
    child.onMessage((data) => this.#receive(data, generation));
    child.onExit(() => this.#exited(generation));
    this.post({ t: 'config', generation, ...config });
    this.post({ t: 'pins', pins: this.#deps.pins() });
    // A refusal or a long delay from the last process does not count against this one.
    this.#forgetFailures();
    if (isConnecting) this.#connect(generation);
  }

  #connect(generation: number): void {
    this.#leaveSocket();
    this.#setState('connecting');
    // A fetch still under way serves this call too. After a suspend and resume during one fetch,
    // its ticket arrives in 'connecting' again and is used.
    if (this.#ticketFor !== generation) void this.#fetchTicket(generation);
  }

  async #fetchTicket(generation: number): Promise<void> {
    this.#ticketFor = generation;
    // Asked again after the wait, in which the process may have gone or the computer may have
    // fallen asleep.
    const isWanted = () => generation === this.#generation && this.#state === 'connecting';
    try {
      const ticket = await this.#deps.openingTicket();
      if (isWanted()) this.post({ t: 'connect', ticket });
    } catch (error) {
      // These two codes need the user. Any other error, also one that is no ControlError, is tried
      // again with a delay.
      const isRefused = error instanceof ControlError && ['unauthorized', 'not_found'].includes(error.code);
      if (isWanted() && isRefused) this.#setState('rejected');
      else if (isWanted()) this.#scheduleReconnect();
    } finally {
      // A newer process may have put its own number here meanwhile, and that mark must stay.
      if (this.#ticketFor === generation) this.#ticketFor = null;
    }
  }

  #receive(data: unknown, generation: number): void {
    const message = generation === this.#generation ? parseConnectorToMain(data) : null;
    if (!message || message.t === 'ready') return;
    if (message.t === 'relay.open') this.#opened(message);
    else if (message.t === 'relay.lease') {
      // Without this check a lease told late would set the shared timer and so cancel a waiting
      // reconnection.
      if (this.#state === 'online') this.#scheduleRenewal(message.leaseDeadline, RENEWAL.pauseMs);
    } else if (message.t === 'relay.renew-rejected') {
      if (this.#state === 'online') this.#retryRenewal();
    } else if (message.t === 'relay.closed') this.#closed(message);
    else if (message.t !== 'fault') this.#deps.onMessage(message, generation);
    else if (message.code === 'invalid_config') this.#end('failed');
    else this.#deps.warn(`remote access connector fault dropped: ${message.code}`);
  }

  #opened({ socketId, leaseDeadline }: Extract<ConnectorToMain, { t: 'relay.open' }>): void {
    // After a suspend the process is the same, so the generation alone does not keep out an
    // opening that comes too late.
    if (this.#state !== 'connecting') return;
    this.#forgetFailures();
    this.#socketId = socketId;
    this.#setState('online');
    this.#scheduleRenewal(leaseDeadline);
  }

  /**
   * 4002 waits for the user, and any status but 401 reconnects with a delay. The first 401 gets a
   * new ticket at once, the second ends in 'rejected'.
   */
  #closed({ code, status }: Extract<ConnectorToMain, { t: 'relay.closed' }>): void {
    if (this.#state !== 'connecting' && this.#state !== 'online') return; // told too late
    this.#leaveSocket();
    if (code === REPLACED) this.#setState('replaced');
    else if (status !== 401) this.#scheduleReconnect();
    else if (this.#wasRefused) this.#setState('rejected');
    else {
      this.#wasRefused = true; // a ticket can run out on its way
      this.#connect(this.#generation);
    }
  }

  #scheduleReconnect(): void {
    this.#setState('offline');
    this.#attempts++;
    // The first failure waits 2 to 4 seconds, the fourth 2 to 18. From the fifth on the cap holds,
    // as 32 seconds exceed 30, and the wait is 2 to 32.
    const delay = RECONNECT.floorMs + this.#random() * Math.min(RECONNECT.capMs, 1_000 * 2 ** this.#attempts);
    const generation = this.#generation;
    this.#setTimer(delay, () => {
      if (generation === this.#generation && this.#state === 'offline') this.#connect(generation);
    });
  }

  /** `pauseMs`: after a renewal. A clock that runs ahead would ask for the next one at once. */
  #scheduleRenewal(leaseDeadline: number, pauseMs = 1_000): void {
    this.#leaseDeadline = leaseDeadline;
    // With 900,000 ms left and a random 0.5 this gives 900,000 - 180,000 - 30,000 = 690,000, or
    // 11.5 minutes. It is negative for a lease that is nearly over, hence the lower bound below.
    const wait = leaseDeadline - RENEWAL.beforeMs - this.#random() * RENEWAL.jitterMs - this.#deps.clock.wallMs();
    this.#renewIn(Math.min(Math.max(pauseMs, wait), RENEWAL.maxWaitMs));
  }

  #renewIn(ms: number): void {
    // One process can have several sockets in turn, so the generation is not enough: a ticket for
    // an old socket must not be posted for the new one.
    const [generation, socketId] = [this.#generation, this.#socketId];
    const isCurrent = () => generation === this.#generation && socketId !== null && socketId === this.#socketId;
    this.#setTimer(ms, async () => {
      if (!isCurrent() || this.#state !== 'online') return;
      try {
        const ticket = await this.#deps.renewalTicket(socketId!);
        if (isCurrent()) this.post({ t: 'renew', ticket });
      } catch {
        if (isCurrent()) this.#retryRenewal();
      }
    });
  }

  /** Without a renewal the relay ends the connection, and the next one begins. */
  #retryRenewal(): void {
    // Goes on while more than 45 seconds of the lease are left, 15 to wait and 30 to spare. After
    // that no timer is set, and `relay.closed` starts the reconnection.
    if (this.#deps.clock.wallMs() + RENEWAL.retryMs < this.#leaseDeadline - RENEWAL.giveUpMs) {
      this.#renewIn(RENEWAL.retryMs);
    }
  }

  #exited(generation: number): void {
    // `#end` raises the number before it kills, so the exit of a process that was stopped on
    // purpose ends here and starts nothing.
    if (generation !== this.#generation) return;
    this.#child = null;
    this.#leaveSocket();
    this.#generation++;
    this.#deps.onGeneration();
    const now = this.#deps.clock.steadyMs();
    this.#restarts = this.#restarts.filter((time) => now - time < RESTARTS.windowMs);
    // Three restarts within five minutes are allowed. The fourth loss in that time gives up.
    if (this.#restarts.length >= RESTARTS.limit) {
      this.#setState('failed');
      return;
    }
    this.#restarts.push(now);
    if (!HELD.includes(this.#state)) this.#setState('offline');
    // The state is read when the timer fires, not now: a resume in this second turns 'suspended'
    // into 'offline', and the new process connects.
    this.#setTimer(RESTARTS.delayMs, () => {
      if (!this.#child && (this.#state === 'offline' || HELD.includes(this.#state)))
        this.#fork(this.#state === 'offline');
    });
  }

  /**
   * The order matters: a kill may call the exit handler before it returns, and must then find the
   * number already raised, or a restart would follow.
   */
  #end(state: ConnectorState): void {
    const child = this.#child;
    this.#child = null;
    this.#leaveSocket();
    this.#generation++;
    child?.kill();
    this.#deps.onGeneration();
    this.#setState(state);
  }

  /**
   * Clearing the socket also makes a renewal ticket that is still on its way worthless. The caller
   * sets the next state.
   */
  #leaveSocket(): void {
    this.#cancelTimer();
    this.#socketId = null;
  }

  #forgetFailures(): void {
    this.#attempts = 0;
    this.#wasRefused = false;
  }

  #setTimer(ms: number, run: () => void): void {
    this.#cancelTimer();
    this.#cancelTimer = this.#deps.clock.setTimer(Math.round(ms), run);
  }

  #setState(state: ConnectorState): void {
    if (state === this.#state) return;
    // Stored before the call, so a listener that reads `state` or calls back in finds the new one.
    this.#state = state;
    this.#deps.onState(state);
  }
}
