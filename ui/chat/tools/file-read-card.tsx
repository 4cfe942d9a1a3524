/*
 * Shows one recorded file read: the facts, the content if it is text, and a privacy note. The
 * encoding decides most of it, since anything but utf8 gets a line that there is no preview
 * instead of its content.
 */
import { counted } from '../counted.ts';
import { PrivateText } from '../private-text.tsx';
import { countTextLines } from './count-text-lines.ts';
import type { FileRead } from './parsers.ts';
import { RecordedReplyPrivacyNote } from './recorded-reply-privacy-note.tsx';
import { RecordedText } from './recorded-text.tsx';

export function FileReadCard({ read }: { read: FileRead }) {
  // The size is that of the whole file, while content may be only the part from offset on. After a
  // partial read the line count therefore covers less than the byte count.
  const { path, encoding, content, size, offset, nextOffset, whole } = read;
  const isText = encoding === 'utf8';
  return (
    <section className="tool-card">
      <h2 className="sr-only">File read</h2>
      <dl className="facts">
        <dt>Tool</dt>
        <dd>Files, read</dd>
        <dt>File</dt>
        <dd>
          <PrivateText text={path} />
        </dd>
        <dt>Got back</dt>
        <dd>{isText ? `${counted(countTextLines(content), 'line')} of recorded text` : 'Binary file'}</dd>
      </dl>
      <p className="muted">{`${size.toLocaleString()} bytes in the file · ${isText ? 'Text' : 'Binary'}`}</p>
      {!whole && (
        <p className="muted">
          {`Partial read from byte ${offset.toLocaleString()}. `}
          {nextOffset === null ? 'This reply reaches the end of the file.' : 'More bytes remain.'}
        </p>
      )}
      {!isText && <p>This binary reply has no text preview.</p>}
      {isText && !content && <p>The text reply is empty.</p>}
      {isText && content && <RecordedText text={content} />}
      <RecordedReplyPrivacyNote texts={isText ? [path, content] : [path]} />
    </section>
  );
}
