import { setTimeout as sleep } from 'node:timers/promises';
import type { AuthEvent, AuthPrompt } from '@earendil-works/pi-ai';
import { CODEX_CLAIMS } from '../account-info.ts';
import type { CredentialStore } from '../credential-store.ts';
import type { RunLogin } from '../model-access.ts';
import { lastingCredential } from './credential-store.ts';

/** What a sign-in does instead of talking to a provider. */
export interface LoginScript {
  steps: ({ event: AuthEvent } | { prompt: AuthPrompt; expect: string })[];
  /** A wait after the steps. */
  holdMs?: number;
  /** The text with which the sign-in then fails. */
  fail?: string;
  /** What a Codex sign-in tells of its account. */
  email?: string;
  plan?: string;
}

const DEFAULT_SCRIPT: LoginScript = { steps: [{ event: { type: 'progress', message: 'Signing in' } }] };

export interface ScriptedLogin {
  /** For every later sign-in; nothing puts the default script back. */
  setScript(script?: LoginScript | null): void;
  run: RunLogin;
}

export function createScriptedLogin(store: Pick<CredentialStore, 'modify'>): ScriptedLogin {
  let script = DEFAULT_SCRIPT;
  return {
    setScript(next) {
      script = next ?? DEFAULT_SCRIPT;
    },
    async run({ connectionId, providerId, interaction }) {
      const { steps, holdMs, fail, email, plan } = script;
      for (const step of steps) {
        if ('event' in step) {
          interaction.notify(step.event);
          continue;
        }
        const answer = await interaction.prompt(step.prompt);
        if (answer !== step.expect) throw new Error(`Unexpected answer '${answer}'`);
      }
      if (holdMs) await sleep(holdMs);
      if (fail) throw new Error(fail);
      const access = providerId === 'openai-codex' && email ? codexToken(email, plan) : `test access of ${providerId}`;
      await store.modify(connectionId, async () => lastingCredential(access, `test refresh of ${providerId}`));
    },
  };
}

/** Tells of its account as a real one does, but is signed by nobody. */
function codexToken(email: string, plan?: string): string {
  const payload = {
    [CODEX_CLAIMS.profile]: { email },
    ...(plan && { [CODEX_CLAIMS.auth]: { chatgpt_plan_type: plan } }),
  };
  const [head, body] = [{ alg: 'none' }, payload].map((part) =>
    Buffer.from(JSON.stringify(part)).toString('base64url'),
  );
  return `${head}.${body}.x`;
}
