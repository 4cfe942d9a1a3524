import { ChevronLeft, ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { Link } from 'react-router';
import { buttonClass, classNames, Failure } from '../kit/index.ts';

/** One thing of a list. With a path the whole row leads there; the controls in it stay their own. */
export function AccessRow({
  icon,
  title,
  line,
  isProblem = false,
  problem,
  path,
  children,
}: {
  icon?: ReactNode;
  title: string;
  line?: string | null | undefined;
  /** The line itself tells of a problem. */
  isProblem?: boolean;
  /** Below the line. */
  problem?: string | null;
  path?: string | null | undefined;
  /** At the right end. */
  children?: ReactNode;
}) {
  return (
    <li className="row">
      {icon}
      <span className="row-text">
        {path ? (
          // It covers the whole row, so its tooltip has to tell the line too.
          <Link className="row-title ellipsis" title={line ? `${title}\n${line}` : title} to={path}>
            {title}
          </Link>
        ) : (
          <b className="row-title ellipsis" title={title}>
            {title}
          </b>
        )}
        {line && (
          <span className={classNames('row-line ellipsis', isProblem && 'row-problem')} title={line}>
            {line}
          </span>
        )}
        {problem && <b className="row-line row-problem">{problem}</b>}
      </span>
      {children}
      {path && <ChevronRight className="row-more" />}
    </li>
  );
}

/** Rows under their label, which also names the list unless it has a `name` of its own. */
export function AccessList({
  label,
  name = label,
  headingLevel = 3,
  error = null,
  children,
}: {
  label: string;
  name?: string;
  headingLevel?: 2 | 3 | 4;
  error?: string | null;
  children: ReactNode;
}) {
  const Heading = `h${headingLevel}` as const;
  return (
    <>
      <Heading className="list-label">{label}</Heading>
      <AccessErrorLine text={error} />
      <ul className="list" aria-label={name}>
        {children}
      </ul>
    </>
  );
}

export function AccessErrorLine({ text }: { text: string | null }) {
  return text && <Failure className="access-error">{text}</Failure>;
}

/** What a page is about. */
export function AccessStaticRow({ icon, title, line }: { icon: ReactNode; title: string; line?: ReactNode }) {
  return (
    <header className="subject">
      {icon}
      <div>
        <h2>{title}</h2>
        {line && <p className="muted">{line}</p>}
      </div>
    </header>
  );
}

export function AccessBackLink({ path, label }: { path: string; label: string }) {
  return (
    <Link className={buttonClass('secondary', 'sm', 'back')} to={path}>
      <ChevronLeft />
      <span className="ellipsis">{label}</span>
    </Link>
  );
}
