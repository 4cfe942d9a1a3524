import type { WindowPlace } from './places.ts';

/** Empty places that are opened ahead, since the process of a new page takes its time. At most one a partition. */
export class ReadyPlaces {
  readonly #make: (partition: string) => WindowPlace;
  readonly #places = new Map<string, WindowPlace>();
  readonly #kept = new Set<string>();

  constructor(make: (partition: string) => WindowPlace) {
    this.#make = make;
  }

  open(partition: string): void {
    const place = this.#make(partition);
    this.#places.set(partition, place);
    place.open().catch(() => {}); // its page reports it
  }

  take(partition: string): WindowPlace | undefined {
    const place = this.#places.get(partition);
    this.#places.delete(partition);
    return place;
  }

  /** From now on, `refill` sees to it that this partition has one. */
  keep(partition: string): void {
    this.#kept.add(partition);
  }

  refill(): void {
    for (const partition of this.#kept) if (!this.#places.has(partition)) this.open(partition);
  }

  /** The process of a page has crashed. When memory runs short, those that nobody looks at go first. */
  async drop(targetId: string): Promise<void> {
    for (const [partition, place] of [...this.#places]) {
      const target = await place.open();
      if (target.targetId !== targetId || this.#places.get(partition) !== place) continue;
      this.#places.delete(partition);
      await place.close();
    }
  }
}
