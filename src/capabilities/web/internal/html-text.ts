import { Tokenizer } from 'htmlparser2';

/** What is in them is never shown. */
const HIDDEN = ['script', 'style', 'template'];
/** They stand on lines of their own, so what is before and behind them is not one word. */
const BLOCKS = new Set(
  `address article aside blockquote br caption center dd details dialog div dl dt fieldset figcaption figure footer form
  h1 h2 h3 h4 h5 h6 header hgroup hr legend li main menu nav ol optgroup option p pre search section summary table tbody
  td tfoot th thead tr ul`.split(/\s+/),
);
/** Feeds cut their summaries anywhere, and the tokenizer takes parts of such a tag for text. */
const CUT_OFF_TAG = /<[a-z/][^<>]*$/i;

const nothing = () => {};

/**
 * The text of a piece of HTML on one line. No tree is built, so deeply nested markup costs no more than other markup,
 * and reading stops once there is enough.
 */
export function htmlText(html: string, maxLength: number): string {
  let text = '';
  let endsInSpace = true; // nothing to part at the beginning
  let hiddenBy = '';
  const tokenizer = new Tokenizer(
    {},
    {
      ontext: (start, end) => add(html.slice(start, end)),
      ontextentity: (codePoint) => add(String.fromCodePoint(codePoint)),
      onopentagname(start, end) {
        const name = html.slice(start, end).toLowerCase();
        if (!hiddenBy && HIDDEN.includes(name)) hiddenBy = name;
        if (BLOCKS.has(name)) add(' ');
      },
      onclosetag(start, end) {
        const name = html.slice(start, end).toLowerCase();
        if (name === hiddenBy) hiddenBy = '';
        if (BLOCKS.has(name)) add(' ');
      },
      onattribdata: nothing,
      onattribend: nothing,
      onattribentity: nothing,
      onattribname: nothing,
      oncdata: nothing,
      oncomment: nothing,
      ondeclaration: nothing,
      onend: nothing,
      onopentagend: nothing,
      onprocessinginstruction: nothing,
      onselfclosingtag: nothing,
    },
  );
  function add(piece: string): void {
    if (hiddenBy) return;
    const line = piece.replaceAll('\0', '').replace(/\s+/g, ' ');
    text += endsInSpace ? line.trimStart() : line; // only the piece is looked at: there can be a million
    endsInSpace = line.endsWith(' ');
    if (text.length > maxLength) tokenizer.pause();
  }
  tokenizer.write(html.replace(CUT_OFF_TAG, ''));
  if (tokenizer.running) tokenizer.end();
  return text.trim().slice(0, maxLength);
}
