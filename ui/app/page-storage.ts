/** What the page keeps under a key. Absent where there is no storage, or none that may be read. */
export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}
