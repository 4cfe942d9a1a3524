/*
 * Shows what a profile read returned: a count, then each field's label and value as text. The same
 * labels and texts go to the privacy note at the end, so what it counts is what is listed.
 */
import { Fragment } from 'react';
import type { UserProfile } from '../../../src/shared/sdk/index.ts';
import { PrivateText } from '../private-text.tsx';
import { RecordedReplyPrivacyNote } from './recorded-reply-privacy-note.tsx';
import { recordedValueText } from './recorded-value-text.ts';

export function ProfileReadCard({ profile }: { profile: UserProfile | null }) {
  // A null profile gives an empty list, so the count reads 0 in both empty cases; the two messages
  // below tell no profile from a profile without fields.
  const fields = (profile?.fields ?? []).map(({ id, label, value }) => ({ id, label, text: recordedValueText(value) }));
  return (
    <section className="tool-card">
      <h2 className="sr-only">Profile read</h2>
      <dl className="facts">
        <dt>Tool</dt>
        <dd>Profile</dd>
        <dt>Got back</dt>
        <dd>{`${fields.length} fields returned`}</dd>
      </dl>
      {!profile && <p>No Profile was returned.</p>}
      {profile && fields.length === 0 && <p>No fields were returned.</p>}
      {fields.length > 0 && (
        <dl className="facts recorded-values">
          {fields.map(({ id, label, text }) => (
            <Fragment key={id}>
              <dt>
                <PrivateText text={label} />
              </dt>
              <dd>
                <PrivateText text={text} />
              </dd>
            </Fragment>
          ))}
        </dl>
      )}
      <RecordedReplyPrivacyNote texts={fields.flatMap(({ label, text }) => [label, text])} />
    </section>
  );
}
