type Watch = (onEnd: (reason: string) => void) => () => void;

/**
 * Follows a stream until the returned call. Main closes the stream of a page that stood still too long, as behind a
 * print dialog; nothing is wrong with what it tells, so it is opened again.
 */
export function keepWatching(watch: Watch, onEnd: (reason: string) => void): () => void {
  let stop = () => {};
  const open = () => {
    stop = watch((reason) => (reason === 'closed' ? open() : onEnd(reason)));
  };
  open();
  return () => stop();
}
