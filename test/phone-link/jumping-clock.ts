/** Loaded into the connector before anything else: on each SIGUSR2, 20 seconds pass at once. */
const JUMP_MS = 20_000;
/**
 * Taken before the globals are replaced below, as the wrappers would otherwise call themselves.
 */
const { setTimeout, clearTimeout } = globalThis;
const [wall, steady] = [Date.now, performance.now.bind(performance)];

let ahead = 0;
const waiting = new Map<NodeJS.Timeout, { due: number; run(): void }>();
Date.now = () => wall() + ahead;
performance.now = () => steady() + ahead;

globalThis.setTimeout = ((callback: (...args: unknown[]) => void, ms = 0, ...args: unknown[]) => {
  const run = () => {
    waiting.delete(timer);
    callback(...args);
  };
  const timer = setTimeout(run, ms);
  // `due` is in shifted time, so a jump can reach it while the real timer still has long to wait.
  waiting.set(timer, { due: performance.now() + ms, run });
  return timer;
}) as typeof setTimeout;

globalThis.clearTimeout = (timer) => {
  waiting.delete(timer as NodeJS.Timeout);
  clearTimeout(timer);
};

process.on('SIGUSR2', () => {
  ahead += JUMP_MS;
  // A sorted copy, because callbacks may set or cancel timers while the loop runs. A timer set for
  // 30 s just before a jump is still 10 s off after it, and runs at the second one.
  for (const [timer, { due, run }] of [...waiting].sort(([, one], [, other]) => one.due - other.due)) {
    if (due > performance.now() || !waiting.has(timer)) continue; // it was cancelled meanwhile
    clearTimeout(timer);
    run();
  }
});
