import type { PhoneEntryTypes } from '../phone-entries/bundle.ts';
import type { ErrorCode } from '../protocol/messages.ts';

/** The phone that calls, as its secure session has proved it. */
export interface PhonePeer {
  /** Of its key. */
  fingerprint: string;
  phoneInstallationId: string;
  session: SessionScope;
  /** The minor version that both ends of the link speak. */
  minor: number;
}

export interface SessionScope {
  readonly id: string;
  live(): boolean;
  /** Called once, also when the session has ended before. */
  onClose(listener: () => void): () => void;
}

/**
 * A function makes the value only when it can be sent. It may give null, then the phone is told to read again, or
 * nothing, when there is nothing new.
 */
export type Emitted<Value> = Value | (() => Value | null | undefined);
export type Emit<Value> = (value: Emitted<Value>) => void;

export interface StreamSource<Value> {
  initial: Value;
  /** Called once. */
  close(): void;
  /** The phone was told to read again in place of a value. */
  resynced?(): void;
}

interface Limits {
  /** Of one session. */
  maxPerMinute: number;
  /** Of one message that answers, encoded. */
  maxMessageBytes: number;
}

type Settled<Result> = Result | Promise<Result>;

export interface ReadHandler<Args, Result> {
  limits: Limits;
  read(args: Args, peer: PhonePeer): Settled<Result>;
}

/** A phone repeats a call that got no answer. Running it twice must do what running it once does. */
export interface MutateHandler<Args, Result> {
  limits: Limits;
  /** `requestKey`: the same for every repetition. */
  run(args: Args, peer: PhonePeer, requestKey: string | undefined): Settled<Result>;
}

export interface SubscribeHandler<Args, Value> {
  limits: Limits & { maxEventsPerSecond: number };
  open(args: Args, peer: PhonePeer, emit: Emit<Value>, end: (code: ErrorCode) => void): Settled<StreamSource<Value>>;
}

interface HandlerOf<Args, Result> {
  read: ReadHandler<Args, Result>;
  mutate: MutateHandler<Args, Result>;
  subscribe: SubscribeHandler<Args, Result>;
}

/** What serves a phone: every entry of the bundle, and nothing else. */
export type RemoteHandlers = {
  [Name in keyof PhoneEntryTypes]: HandlerOf<
    PhoneEntryTypes[Name]['args'],
    PhoneEntryTypes[Name]['result']
  >[PhoneEntryTypes[Name]['kind']];
};
