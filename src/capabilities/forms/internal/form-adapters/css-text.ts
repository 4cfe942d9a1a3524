/** A selector for the element with exactly this id. */
export function formatIdSelector(id: string): string {
  return /^[a-z_-][\w-]*$/i.test(id) ? `#${id}` : `[id='${escapeAttrValue(id)}']`;
}

/** For a text between single quotes in a selector. */
function escapeAttrValue(value: string): string {
  return value
    .replace(/[\\']/g, '\\$&')
    .replace(/[\n\r\f]/g, (character) => `\\${character.charCodeAt(0).toString(16)} `);
}

/** A selector such as `[name='q']`. */
export function attributeSelector(name: string, value: string): string {
  return `[${name}='${escapeAttrValue(value)}']`;
}
