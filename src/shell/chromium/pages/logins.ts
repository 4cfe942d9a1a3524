import type { Protocol as Devtools } from 'devtools-protocol';
import type { PageBox } from '../contract.ts';
import { type Questions, siteName } from './questions.ts';

interface LoginAnswer {
  authChallengeResponse: Devtools.Fetch.AuthChallengeResponse;
  isMissed: boolean;
}

/** Asks the user for the name and password that a site or a proxy wants before it shows a page. */
export class Logins {
  readonly #questions: Questions;

  constructor(questions: Questions) {
    this.#questions = questions;
  }

  /**
   * The engine's answer to the site. Declined, the page shows what the site tells those who do not log in. It is missed
   * if the user had no say because the page was not seen.
   */
  async answer({ frameId, resourceType, authChallenge }: Devtools.Fetch.AuthRequiredEvent): Promise<LoginAnswer> {
    const declined: LoginAnswer = { authChallengeResponse: { response: 'CancelAuth' }, isMissed: false };
    if (resourceType !== 'Document') return declined;
    const answer = await this.#questions.askOnTheWay(frameId, loginBox(authChallenge));
    if (answer?.button !== 1) return { ...declined, isMissed: answer !== null && !('name' in answer.values) };
    const [username, password] = [String(answer.values.name), String(answer.values.password)];
    return { authChallengeResponse: { response: 'ProvideCredentials', username, password }, isMissed: false };
  }
}

function loginBox({ source, origin }: Devtools.Fetch.AuthChallenge): PageBox {
  const asker = source === 'Proxy' ? `The proxy ${siteName(origin)}` : siteName(origin);
  const isReadable = origin.startsWith('http:');
  return {
    kind: 'question',
    title: 'Log in',
    message: `${asker} asks for your name and password.`,
    ...(isReadable && { detail: 'The connection is not encrypted: others may read along.' }),
    fields: [
      { name: 'name', type: 'text', label: 'Name' },
      { name: 'password', type: 'password', label: 'Password' },
    ],
    buttons: ['Cancel', 'Log in'],
    defaultId: 1,
    cancelId: 0,
  };
}
