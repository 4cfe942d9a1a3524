/*
 * Draws the preview as blocks of keys and values, leaving out a block without lines. The blocks
 * are derived from the field list alone; `view` is passed down and decides only at the single
 * value whether a token line shows its token or the real value. Switching the view therefore
 * redraws the blocks without working out the lines again.
 */
import { memo, useMemo } from 'react';
import type { ProfileField } from '../../src/shared/sdk/index.ts';
import { groupFieldsBySection, type ProfileSectionId } from './profile-sections.ts';
import { placeholderTokens } from './profile-texts.ts';
import { type PreviewLine, redactionPreviewLines } from './redaction-preview-lines.ts';

export type PreviewView = 'values' | 'model';

/**
 * Sets the order of the blocks on the page. The titles also serve as React keys, so no two may be
 * the same.
 */
const BLOCKS: [section: ProfileSectionId, title: string][] = [
  ['personal', 'profile.contact'],
  ['work_auth', 'profile.work_auth'],
  ['experience', 'profile.experience'],
  ['education', 'profile.education'],
  ['links', 'profile.links'],
];

/** What the AI gets of the profile, line by line. */
export function RedactionPreview({ fields, view }: { fields: ProfileField[]; view: PreviewView }) {
  // Tokens are worked out over all fields, not per block, so a number also counts fields whose
  // section has no block here. The memo compares `fields` by identity: an edit has to bring a new
  // array, as one changed in place would leave the old lines on screen.
  const blocks = useMemo(() => {
    const grouped = groupFieldsBySection(fields);
    const tokens = placeholderTokens(fields);
    const all = BLOCKS.map(([section, title]) => ({ title, lines: redactionPreviewLines(section, grouped, tokens) }));
    return all.filter(({ lines }) => lines.length > 0);
  }, [fields]);
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
    <section className="preview" tabIndex={0} aria-label="What Zivra sends when you apply">
      <p className="eyebrow">What Zivra sends when you apply</p>
      <p className="small muted">
        The exact fields the LLM sees. <b className="sent">Green</b> = token (literal value swapped in client-side).
        Plain text = sent verbatim. Resume markdown and demographics are <b>never</b> sent.
      </p>
      <div className="preview-blocks">
        {blocks.map(({ title, lines }) => (
          <PreviewBlock key={title} title={title} lines={lines} view={view} />
        ))}
        <section>
          <h3>excluded</h3>
          <p className="small muted">resume.md, demographics — never sent to LLM</p>
        </section>
      </div>
      <p className="footnote">Tokens get swapped back with your real values inside Chrome — never on a server.</p>
    </section>
  );
}

interface PreviewBlockProps {
  title: string;
  lines: PreviewLine[];
  view: PreviewView;
}

/** Drawn anew only when its lines have changed: a key changes one at most. */
const PreviewBlock = memo(function PreviewBlock({ title, lines, view }: PreviewBlockProps) {
  return (
    <section>
      <h3>{title}</h3>
      <dl>
        {lines.map((line, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two fields may have the same label
          <div key={index}>
            <dt>{line.key}:</dt>
            <dd>
              <PreviewValue line={line} view={view} />
            </dd>
          </div>
        ))}
      </dl>
    </section>
  );
}, isSameBlock);

/**
 * An edit rebuilds the line objects of all blocks, so comparing them by identity would redraw
 * everything. Lines hold only strings and booleans, which JSON keeps in full. The title needs no
 * comparison, because it is the block's key and another title means another block.
 */
function isSameBlock(before: PreviewBlockProps, after: PreviewBlockProps): boolean {
  return before.view === after.view && JSON.stringify(before.lines) === JSON.stringify(after.lines);
}

function PreviewValue({ line, view }: { line: PreviewLine; view: PreviewView }) {
  if (line.kind === 'token') {
    // Token lines show no kind beside them in either view; only the other two kinds are marked.
    return view === 'model' ? <span className="token token-sent">{line.token}</span> : line.value;
  }
  // `String` is needed for yes and no answers, since React draws nothing for a bare `true` or
  // `false`.
  return (
    <>
      {String(line.value)} <small>· {line.kind}</small>
    </>
  );
}
