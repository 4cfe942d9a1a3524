import { PII_TOKENS } from '../../../../shared/pii-token.ts';

/** The tools that write where the app of the run can read. */
const WRITES_FOR_APP =
  /^(database_put|schedules_(create|update)|scripts_run|fs_(write|mkdir|rename)|clipboard_writeText|ask_user)$/;
/** What is typed into a page, which may be the app's own. Other commands with private values ask the user first. */
const TYPES_INTO_PAGE = /^Input\./;
/** Opens a link of the user, whose page tells the app which one it is. */
const OPENS_LINK = /"url(?:Template)?":"__PII_\w+__"/;
/** Stands for what the user has told the run of the app itself. */
const ANSWER = /^__PII_ANSWER_[0-9a-f]{32}__$/;

/**
 * The private values that an app knows without reading the profile: those that a run of the session got in the clear, from
 * the app or from a tool. The agent writes no other value for the app, which could ask for each by its placeholder.
 */
export class KnownValues {
  /** To be kept with the session. */
  readonly marks: Set<string>;
  readonly #mark: (token: string) => string;
  /** Once a tool had another value, what tools answer may come from there. */
  #isFinal = false;

  /** `mark`: of a placeholder with its present value, for the app does not know a later one. */
  constructor(mark: (token: string) => string, marks: Iterable<string> = []) {
    this.#mark = mark;
    this.marks = new Set(marks);
  }

  /** `redacted` is what the model sees of the text. */
  note(text: string, redacted: string): void {
    if (this.#isFinal) return;
    for (const token of tokensIn(redacted).difference(tokensIn(text))) this.marks.add(this.#mark(token));
  }

  /** Which placeholders of the call get their values back. All do where this gives nothing. */
  allowedIn(toolName: string, args: unknown): ((token: string) => boolean) | undefined {
    const isKnown = (token: string) => ANSWER.test(token) || this.marks.has(this.#mark(token));
    const types = toolName === 'browser_cdp' && TYPES_INTO_PAGE.test((args as { method: string }).method);
    const json = JSON.stringify(args) ?? '';
    if (types || WRITES_FOR_APP.test(toolName) || OPENS_LINK.test(json)) return isKnown;
    this.#isFinal ||= ![...tokensIn(json)].every(isKnown);
    return undefined;
  }
}

function tokensIn(text: string): Set<string> {
  return new Set(text.match(PII_TOKENS));
}
