// @ts-nocheck: runs in pages, which have what the type checker does not know here

/** What the file input takes, empty for anything. Without a selector it is the receiver. */
export function acceptedFilesNode(css) {
  return (css ? document.querySelector(css) : this)?.accept ?? '';
}

/** The lines that may say that the page reads a file. It runs in the page with nothing of the program beside it. */
export function readingNotesNode() {
  const NOTE =
    /^.*(?<!\b(?:by|for|after|error) )\b(?:analy[sz]ing|parsing|reading|processing|importing|uploading|auto-?filling)\b.*(?:\br[eé]sum|\bcv\b|\bfile|…|\.{3}).*$/gim;
  // biome-ignore lint/performance/useDomNodeTextContent: what is hidden does not count
  return document.body.innerText.match(NOTE) ?? [];
}
