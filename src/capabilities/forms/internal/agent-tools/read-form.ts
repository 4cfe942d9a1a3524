/** The names of what a profile holds: never its values. */
export function profileAttributeNames(profile: Readonly<Record<string, unknown>>): string[] {
  return Object.keys(profile).filter((name) => (profile[name] ?? '') !== '');
}
