import type { ToolContext } from '../../../platform/tool-base/index.ts';

const MAX_FOUND = 1_000;

/** Without the punctuation of the sentence around it. */
const ADDRESS = /https?:\/\/[^\s<>"]*[^\s<>"'.,;:!?)\]*]/gi;

interface WrittenTextsDeps {
  /** What the user has written in the conversation, the newest first. */
  userTexts(conversationId: string): string[];
  /** Gives a text as the model has it. */
  redactText(text: string): string;
}

/** Finds what the user wrote behind the placeholders that the model has of it. */
export class WrittenTexts {
  readonly #deps: WrittenTextsDeps;
  /** Addresses that searches have found lately: the user may have one opened in a later message. */
  readonly #found: { conversationId: string; address: string }[] = [];

  constructor(deps: WrittenTextsDeps) {
    this.#deps = deps;
  }

  /** For the tools of a run in the conversation. */
  context(conversationId: string): Pick<ToolContext, 'writtenAddress' | 'noteFound' | 'isWritten'> {
    return {
      writtenAddress: (redacted) => this.#writtenAddress(conversationId, redacted),
      noteFound: (addresses) => {
        this.#found.push(...addresses.map((address) => ({ conversationId, address })));
        this.#found.splice(0, this.#found.length - MAX_FOUND);
      },
      isWritten: (token) => this.#isWritten(conversationId, token),
    };
  }

  #writtenAddress(conversationId: string, redacted: string): string | undefined {
    const { userTexts, redactText } = this.#deps;
    const found = this.#found.filter((it) => it.conversationId === conversationId).map(({ address }) => address);
    const written = userTexts(conversationId)
      .toReversed()
      .flatMap((text) => text.match(ADDRESS) ?? []);
    return [...found, ...written].findLast((it) => redactText(it) === redacted);
  }

  #isWritten(conversationId: string, token: string): boolean {
    const { userTexts, redactText } = this.#deps;
    // A text that was pasted may hold the placeholder itself, to have it taken for the value.
    return userTexts(conversationId).some((text) => !text.includes(token) && redactText(text).includes(token));
  }
}
