/** A live query that several parts of a page share. It closes when the last of its handles is released. */
export interface SharedQuery<Snapshot> {
  handles: number;
  get(): Snapshot;
  subscribe(listener: (snapshot: Snapshot) => void): () => void;
  release(): void;
}

export type LiveHandle<Snapshot> = Omit<SharedQuery<Snapshot>, 'handles'>;

export function liveHandle<Snapshot>(query: SharedQuery<Snapshot>): LiveHandle<Snapshot> {
  query.handles++;
  let isReleased = false;
  return {
    get: () => query.get(),
    subscribe: (listener) => query.subscribe(listener),
    release: () => {
      if (isReleased) return;
      isReleased = true;
      query.release();
    },
  };
}
