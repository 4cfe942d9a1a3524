/** A part of an address in which characters are encoded, behind what sets it off from the part before it. */
const ENCODED_PART = /[/?&=#][^\0\s"'<>/?&=#;%+]*[%+][^\0\s"'<>/?&=#;]*/g;
/** Between parts, so that one call does for all links of a page. */
const END = '\0';

/** Redacts a text and also what a form has written into an address, where a value does not look like itself. */
export function redactWithAddresses(text: string, redact: (text: string) => string): string {
  const encoded = text.match(ENCODED_PART)?.join(END);
  if (!encoded) return redact(text);
  const decoded = decode(encoded);
  const redacted = redact(decoded);
  if (redacted === decoded) return redact(text);
  const parts = decoded.split(END);
  const hidden = redacted.split(END);
  let index = 0;
  const withoutEncoded = text.replace(ENCODED_PART, (part) => {
    const value = hidden[index]!;
    return value === parts[index++] ? part : part[0] + encodeURIComponent(value.slice(1));
  });
  return redact(withoutEncoded);
}

/** Takes any bytes: a hostile page could keep the program busy with errors of the strict function for this. */
function decode(encoded: string): string {
  return encoded
    .replaceAll('+', ' ')
    .replaceAll('%00', '%20')
    .replace(/(?:%[0-9a-f]{2})+/gi, (bytes) => Buffer.from(bytes.replaceAll('%', ''), 'hex').toString());
}
