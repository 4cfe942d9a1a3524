/**
 * A thing that is made after its user, who is handed this in its place. The composition fills it once. The user reads
 * `current` each time anew, and until it is there behaves as if the thing did not exist.
 */
export interface Late<Thing> {
  current?: Thing;
}
