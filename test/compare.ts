export type Run = (time: () => void) => Promise<void>;

/**
 * Prints what our way takes beside another one. Alternates the two, so that a busy moment of the machine meets both. A
 * run that cleans up says when its time is over.
 */
export async function compare(
  name: string,
  own: Run,
  other: Run,
  { rounds = 5, otherName = 'the bare engine' } = {},
): Promise<void> {
  const times: [number[], number[]] = [[], []];
  for (let round = 0; round < rounds; round++) {
    for (const [index, run] of [own, other].entries()) {
      const start = performance.now();
      let end = 0;
      await run(() => {
        end = performance.now();
      });
      times[index]!.push((end || performance.now()) - start);
    }
  }
  const [median, floor] = times.map((it) => it.sort((a, b) => a - b)[Math.floor(rounds / 2)]!) as [number, number];
  console.log(
    `${name}: ${median.toFixed(0)} ms, ${(median / floor).toFixed(2)} times ${otherName}'s ${floor.toFixed(0)} ms`,
  );
}
