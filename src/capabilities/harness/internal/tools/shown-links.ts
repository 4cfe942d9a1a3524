/** Without the punctuation of the text around it. */
const ADDRESS = /https?:\/\/[^\s<>"\\]*[^\s<>"\\'.,;:!?)\]*]/gi;

/**
 * The links that tools have shown to the model of a run. A private value in one comes back as the profile has it, and the
 * site may have no page "/Berlin" where it has "/berlin".
 */
export class ShownLinks {
  readonly #byLowerCase = new Map<string, string>();

  note(text: string): void {
    for (const link of text.match(ADDRESS) ?? []) this.#byLowerCase.set(link.toLowerCase(), link);
  }

  /** What a call gets, with its link letter for letter. `args`: as the model wrote them. */
  spelledAsShown<Args>(restored: Args, args: unknown): Args {
    const { url } = restored as { url?: unknown };
    if (typeof url !== 'string' || url === (args as { url?: unknown }).url) return restored;
    const shown = this.#byLowerCase.get(url.toLowerCase());
    return shown ? { ...restored, url: shown } : restored;
  }
}
