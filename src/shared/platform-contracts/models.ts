/*
 * Declares the entries that connect AI providers, by a sign-in of several steps or by an API key.
 * Starting a sign-in yields a session id; its events, prompts and end then arrive through the
 * message stream. An answer must name both the session and the prompt, and a cancel the session
 * alone.
 */
import Type from 'typebox';
import { mutate, read, subscribe } from '../sdk/contract.ts';
import { closed, IdText, text } from '../sdk/schemas.ts';
import { describedObject } from './schemas.ts';

export type AuthKind = 'oauth' | 'api_key';

/** An AI provider with the state of the user's accounts there. */
export interface ProviderStatus {
  id: string;
  name: string;
  description: string;
  authKinds: AuthKind[];
  /** How the first usable account was connected. */
  authType: AuthKind | null;
  connections: number;
  /**
   * Kept per connection, so one broken account can be told from the others.
   */
  connectionErrors: { connectionId: string; reason: string }[];
  status: 'idle' | 'connected' | 'error';
  errorReason?: string;
}

/**
 * Steps that are shown to the user and carry no prompt id, so there is nothing to answer by id.
 */
export type LoginEvent =
  | { type: 'auth_url'; url: string; instructions?: string }
  | { type: 'device_code'; userCode: string; verificationUri: string; expiresInSeconds?: number }
  | { type: 'info' | 'progress'; message: string };

/**
 * A "select" prompt brings its options, while the other three may bring a placeholder. The answer
 * to either kind is a single string.
 */
export type LoginPrompt =
  | { type: 'select'; message: string; options: { id: string; label: string; description?: string }[] }
  | { type: 'text' | 'secret' | 'manual_code'; message: string; placeholder?: string };

/** One step of a sign-in. The stream carries those of every sign-in. */
export type LoginMessage =
  | { kind: 'event'; sessionId: string; event: LoginEvent }
  | { kind: 'prompt'; sessionId: string; promptId: string; prompt: LoginPrompt }
  | { kind: 'done'; sessionId: string; ok: true; connectionId: string }
  | { kind: 'done'; sessionId: string; ok: false; error: string };

/**
 * Shared by the read and by the disconnect, which thus answers with the provider list and spares
 * the caller a second read.
 */
const ProviderList = describedObject<{ providers: ProviderStatus[] }>();

/**
 * The value of an answer may be empty, but an API key needs at least one character; both end at
 * 4,096.
 */
export const modelsContracts = {
  'models.providers': read(closed({}), ProviderList),
  'models.dataDir': mutate(closed({ reveal: Type.Boolean() }), closed({ path: Type.String() })),
  'models.loginStart': mutate(closed({ provider: IdText }), closed({ sessionId: Type.String() })),
  'models.loginAnswer': mutate(closed({ sessionId: IdText, promptId: IdText, value: text(0, 4_096) }), closed({})),
  'models.loginCancel': mutate(closed({ sessionId: IdText }), closed({})),
  'models.loginMessages': subscribe(closed({}), describedObject<{ kind: 'none' } | LoginMessage>()),
  'models.saveApiKey': mutate(
    closed({ provider: IdText, key: text(1, 4_096) }),
    describedObject<{ providers: ProviderStatus[]; connectionId: string }>(),
  ),
  /** The account that replaces it takes over what the user has set for it. */
  'models.disconnect': mutate(closed({ connectionId: IdText, replacedBy: Type.Optional(IdText) }), ProviderList),
};
