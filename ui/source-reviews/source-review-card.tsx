/*
 * Shows one source review and lets the user preview, discard or install it. The facts come from
 * the review itself, the installed version from the apps store, and the files, the preview and the
 * actions from useSourceReview, which is bound to the review's token. Each button calls that hook,
 * whose isBusy, error and preview then decide what the card draws.
 */
import { ChevronRight } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useStore } from 'zustand';
import type { AppSourceReview } from '../../src/shared/sdk/index.ts';
import { shortRevision } from '../apps/app-texts.ts';
import { Button, Failure, ignoreDoubleClick } from '../kit/index.ts';
import { AppsStore, withCleanName } from '../shell/apps-store.ts';
import { SourcePreviewHost } from '../workspace/source-preview-host.tsx';
import { type SourceFile, useSourceReview } from './use-source-review.ts';

/** What the source of an app is and asks for, before the user installs it. */
export function SourceReviewCard({ review }: { review: AppSourceReview }) {
  // The size is rounded up to whole KiB: 1500 bytes are shown as 2 KiB, and a single byte as 1.
  const { token, path, id, revision, byteLength, actions, views, schedules } = review;
  // Undefined for an app that the store does not know. The version line then shows the new
  // revision alone, without an arrow.
  const installed = useStore(AppsStore, ({ apps }) => apps.find((it) => it.id === id));
  // The same id with the same revision is no update: the button then says 'Load app', and the note
  // about saved records stays away.
  const isUpdate = installed !== undefined && installed.revision !== revision;
  // The buttons show isBusy through aria-disabled, which keeps them focusable but does not by
  // itself stop a click. What holds back a second action is the check of isBusy inside the hook.
  const { files, preview, isBusy, error, open, run } = useSourceReview(token);
  const { name } = withCleanName(review);
  return (
    <section className="source-review" aria-label={`Source review: ${name}`}>
      <header>
        <div className="row-text">
          <h3>{name}</h3>
          <p className="small muted">
            {path} · {id} · {Math.ceil(byteLength / 1024)} KiB
          </p>
        </div>
        <span className="small muted">
          Version:{' '}
          <span className="mono">
            {installed && `${shortRevision(installed.revision)} → `}
            {shortRevision(revision)}
          </span>
        </span>
      </header>
      <p className="small">Requested actions: {actions.join(', ') || 'None'}</p>
      <p className="small muted">
        Preview runs view code with SDK actions disabled. Load app registers its normal SDK, collections and scripts
        under its own Access settings.
      </p>
      {schedules.map((it) => (
        <p key={it.name} className="small">
          {it.name}: {it.cron} · {it.timeZone} · Starts paused
        </p>
      ))}
      <p className="small muted">
        This fixed source review expires after five minutes. Editing files requires a new review.
      </p>
      {isUpdate && (
        <p className="small muted">
          Saved records and Access settings stay. Open views close, running work stops, and schedules pause.
        </p>
      )}
      {/* A review leaves the list with the first click, and the next one moves up. */}
      <div className="buttons" onClickCapture={ignoreDoubleClick}>
        {views.map((view) => (
          <Button key={view} size="sm" aria-disabled={isBusy} onClick={() => open(view)}>
            Preview {view}
          </Button>
        ))}
        {preview && (
          <Button size="sm" variant="ghost" aria-disabled={isBusy} onClick={() => run('app.source.stop')}>
            Stop preview
          </Button>
        )}
        <span className="space" />
        <Button size="sm" variant="danger-outline" aria-disabled={isBusy} onClick={() => run('app.source.discard')}>
          Discard review
        </Button>
        <Button size="sm" variant="primary" aria-disabled={isBusy} onClick={() => run('app.source.install')}>
          {isUpdate ? 'Update app' : 'Load app'}
        </Button>
      </div>
      {error && <Failure>{error}</Failure>}
      {preview && <SourcePreviewHost token={token} viewId={preview.viewId} view={preview.view} />}
      <Disclosure title={`Review all source files (${files.length})`}>
        <ul className="source-files">
          {files.map((it) => (
            <li key={it.key}>
              <SourceFileText file={it} />
            </li>
          ))}
        </ul>
      </Disclosure>
    </section>
  );
}

/**
 * Each file has a disclosure of its own inside the one for the whole list, so its text is put into
 * the page only when both are open. The content is rendered as plain text: markup in it is shown
 * and not run.
 */
function SourceFileText({ file: { key, encoding, content } }: { file: SourceFile }) {
  return (
    <Disclosure title={<span className="mono">{`${key} (${encoding})`}</span>}>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard has to scroll it */}
      <pre tabIndex={0}>{content}</pre>
    </Disclosure>
  );
}

/** What is inside is made only when it is opened: the files may be large. */
function Disclosure({ title, children }: { title: ReactNode; children: ReactNode }) {
  // Follows the toggle event of the details element, which opens and closes by itself. Closing
  // removes the children, so files that were open inside the list are closed when it is opened
  // again.
  const [isOpen, setIsOpen] = useState(false);
  return (
    <details onToggle={({ currentTarget }) => setIsOpen(currentTarget.open)}>
      <summary>
        <ChevronRight className="turn" />
        {title}
      </summary>
      {isOpen && children}
    </details>
  );
}
