/** For what others do when something ends. Should it fail, the rest still happens. */
export function quietly(run: () => void): void {
  try {
    run();
  } catch {
    // its own business
  }
}
