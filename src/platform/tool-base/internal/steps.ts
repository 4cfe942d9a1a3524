/** Long work that whoever runs it can interrupt between its steps. */
export type Steps<Result> = Generator<void, Result, void>;

export function allSteps<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const { done, value } = steps.next();
    if (done) return value;
  }
}
