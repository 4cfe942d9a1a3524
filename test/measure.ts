/** Something that a user waits for, beside the least that it takes. All times are milliseconds of one run. */
export interface Wait {
  name: string;
  times: number[];
  /** What does only what nobody can leave out. */
  floorName: string;
  floorTimes: number[];
}

/** What a file of `test/bench` exports: each wait is told as soon as it is known. */
export type Bench = () => AsyncGenerator<Wait>;

/** One that cleans up says when its time is over. */
type Run = (time: () => void) => unknown;

/** Alternates the two, so that a busy moment of the machine meets both. */
export async function measure(name: string, own: Run, floorName: string, floor: Run, rounds = 5): Promise<Wait> {
  const wait: Wait = { name, times: [], floorName, floorTimes: [] };
  for (let round = 0; round < rounds; round++) {
    wait.floorTimes.push(await timeOf(floor));
    wait.times.push(await timeOf(own));
  }
  return wait;
}

export async function timeOf(run: Run): Promise<number> {
  const start = performance.now();
  let end = 0;
  await run(() => {
    end = performance.now();
  });
  return (end || performance.now()) - start;
}

/** The time that so many of the runs did not exceed. */
export function atMost(share: number, times: readonly number[]): number {
  return times.toSorted((a, b) => a - b)[Math.ceil(share * times.length) - 1] ?? Number.NaN;
}
