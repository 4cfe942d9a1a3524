/** With a TZ such as `:/etc/localtime`, or an empty one, the program's zone has no name. The computer's own zone has one. */
export function requireNamedTimeZone(environment: NodeJS.ProcessEnv): void {
  if (environment.TZ === undefined) return;
  const { timeZone } = new Intl.DateTimeFormat().resolvedOptions() as { timeZone?: string };
  if (!timeZone || timeZone === 'Etc/Unknown') delete environment.TZ;
}

/** The computer may travel while the program runs. Node reads its zone anew only when this variable is touched. */
export function followTimeZone(environment: NodeJS.ProcessEnv): void {
  if (environment.TZ === undefined) setInterval(() => delete environment.TZ, 60_000).unref();
}
