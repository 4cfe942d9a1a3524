/*
 * Shows a record as a list of field names and values, parsed from the JSON text in the resource's
 * detail.
 */
import { Fragment } from 'react';
import { isPlainObject } from '../../src/shared/plain-object.ts';
import type { WorkspaceResource } from '../../src/shared/platform-contracts/workspace.ts';
import { SectionCard } from '../kit/index.ts';

export function RecordDetails({ resource }: { resource: WorkspaceResource }) {
  return (
    <div className="pane-body">
      <SectionCard title={resource.title}>
        <dl className="facts">
          {fieldsOf(resource.detail).map(([key, value]) => (
            <Fragment key={key}>
              <dt>{key}</dt>
              <dd>{value}</dd>
            </Fragment>
          ))}
        </dl>
      </SectionCard>
    </div>
  );
}

/** None when the text is not the JSON of a record, as after it was cut. */
function fieldsOf(detail = '{}'): [string, string][] {
  // A missing detail counts as '{}' and gives no rows, just as broken JSON does, so rendering
  // never throws on a bad text.
  try {
    const record: unknown = JSON.parse(detail);
    return isPlainObject(record) ? Object.entries(record).map(([key, value]) => [key, plainText(value)]) : [];
  } catch {
    return [];
  }
}

function plainText(value: unknown): string {
  // Comes first because typeof null is 'object' and would print "null". Booleans need String(),
  // since React renders a bare true or false as nothing.
  if (value === null) return '—';
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
}
