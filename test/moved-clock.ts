/** Loaded into the program before anything else: its clock goes ahead, and on each SIGUSR2 shows the next minute. */
const MINUTE_MS = 60_000;
const { now } = Date;

let ahead = Number(process.env.CLOCK_AHEAD_MS);
Date.now = () => now() + ahead;
process.on('SIGUSR2', () => {
  ahead += MINUTE_MS - (Date.now() % MINUTE_MS);
});
