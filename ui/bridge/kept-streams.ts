/**
 * The client with streams that last. Main closes the stream of a page that stood still too long, as behind a print
 * dialog; nothing is wrong with what it tells, so it is opened again.
 */
export function withKeptStreams(client: EntryClient): EntryClient {
  return {
    call: (name, args) => client.call(name, args),
    watch(name, args, onEvent, onEnd) {
      let stop = () => {};
      const open = () => {
        stop = client.watch(name, args, onEvent, (reason) => (reason === 'closed' ? open() : onEnd(reason)));
      };
      open();
      return () => stop();
    },
  };
}
