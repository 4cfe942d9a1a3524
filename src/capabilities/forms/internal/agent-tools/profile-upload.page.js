// @ts-nocheck: runs in pages, which have what the type checker does not know here

/** What the file input takes, empty for anything. Without a selector it is the receiver. */
export function acceptedFilesNode(css) {
  return (css ? document.querySelector(css) : this)?.accept ?? '';
}

/** Whether the page says so. It runs in the page with nothing of the program beside it. */
export function isReadingResumeNode() {
  // biome-ignore lint/performance/useDomNodeTextContent: what is hidden does not count
  return /analyzing resume/i.test(document.body.innerText);
}
