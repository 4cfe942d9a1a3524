/** At most so much of a text from its start. Never half a character, also where the text itself has one. */
export function cut(text: string, units: number): string {
  return text
    .slice(0, units)
    .replace(/[\ud800-\udbff]$/, '')
    .toWellFormed();
}

/** The same from its end. */
export function cutStart(text: string, units: number): string {
  return text
    .slice(Math.max(0, text.length - units))
    .replace(/^[\udc00-\udfff]/, '')
    .toWellFormed();
}
