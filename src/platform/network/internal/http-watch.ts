/** Watches the requests behind a model's answer. The provider library's errors do not always tell what became of them. */
export class HttpWatch {
  /** Of the newest request: the status of a refusal, or that nobody was reached. */
  failure: number | 'unreached' | undefined;
  readonly #send: typeof fetch;

  constructor(send: typeof fetch = fetch) {
    this.#send = send;
  }

  /**
   * What the request needs for this. The library's adapter for one protocol takes no other `fetch`, and another one would
   * send it by a socket that it keeps, which is silent for good once the network has changed or the computer has slept.
   */
  options(api: string): { fetch?: typeof fetch; transport?: 'sse' } {
    return api === 'google-generative-ai' ? {} : { fetch: this.#fetch, transport: 'sse' };
  }

  readonly #fetch: typeof fetch = async (input, init) => {
    this.failure = undefined;
    try {
      const response = await this.#send(input, init);
      if (!response.ok) this.failure = response.status;
      return response;
    } catch (error) {
      if (error instanceof TypeError) this.failure = 'unreached';
      throw error;
    }
  };
}
