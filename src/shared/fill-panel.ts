/**
 * Keeps the progress of a form fill as a value that is copied, never changed in place. `applyOps`
 * folds the operations over the panel in their order, each one starting from the result of the one
 * before, and a `fields` operation folds its updates over the rows in the same way. Null and
 * absent fields are filtered out before they are merged, so they cannot overwrite what is known.
 * Separate lookups give the texts for skip reasons and the colours for row states.
 */
const LOG_ENTRIES = 20;

export type SkipReason = 'no_profile_data' | 'ambiguous' | 'unsupported_widget';
export type RowState = 'pending' | 'active' | 'filled' | 'skipped' | 'error';

export interface PanelRow {
  id: string;
  label: string;
  state: RowState;
  value?: string;
  note?: string;
  skipReason?: SkipReason;
}

/** The progress of one form fill. */
export interface Panel {
  rows: PanelRow[];
  log: string[];
  headline?: string;
  detail?: string;
  progress?: { current: number; total: number };
}

/**
 * Only the id is required. Null means the same as leaving a field out, so an update cannot clear a
 * single field by itself.
 */
type RowUpdate = { id: string } & { [Field in keyof Omit<PanelRow, 'id'>]?: PanelRow[Field] | null };

export type PanelOp =
  | { op: 'status'; headline: string; detail?: string }
  | { op: 'progress'; current: number; total: number }
  | { op: 'log'; text: string }
  | { op: 'fields'; fields: RowUpdate[] };

export const SKIP_COPY: Record<SkipReason, { title: string; detail: string }> = {
  no_profile_data: {
    title: 'Not in your profile',
    detail: "You haven't saved this yet. Add it in Profile and Zivra will fill it next time.",
  },
  ambiguous: {
    title: 'Needs your judgment',
    detail: "Zivra wasn't confident which answer is true for you, so it left this blank rather than guess.",
  },
  unsupported_widget: {
    title: 'Custom control',
    detail: "This widget type isn't supported yet — set it by hand.",
  },
};

export function emptyPanel(): Panel {
  return { rows: [], log: [] };
}

/** Answers a new panel; the given one stays as it is. */
export function applyOps(panel: Panel, ops: readonly PanelOp[]): Panel {
  return ops.reduce(applyOp, panel);
}

export function rowDot(state: string): string {
  switch (state) {
    case 'filled':
      return 'var(--color-green)';
    case 'skipped':
      return 'orange';
    case 'active':
      return 'var(--color-accent)';
    case 'error':
      return 'var(--color-red)';
    default:
      return 'rgb(0 0 0 / 18%)';
  }
}

function applyOp(panel: Panel, op: PanelOp): Panel {
  switch (op.op) {
    case 'status': {
      // A detail belongs to its headline and never outlives it.
      const { detail: _, ...rest } = panel;
      return { ...rest, ...given({ headline: op.headline, detail: op.detail }) };
    }
    case 'progress':
      return { ...panel, progress: { current: op.current, total: op.total } };
    case 'log':
      return { ...panel, log: [...panel.log, op.text].slice(-LOG_ENTRIES) };
    case 'fields':
      // Each update sees the rows left by the one before, so two updates for the same new id in
      // one operation make one row.
      return { ...panel, rows: op.fields.reduce(updateRows, panel.rows) };
  }
}

function updateRows(rows: PanelRow[], update: RowUpdate): PanelRow[] {
  const known = rows.find((row) => row.id === update.id);
  // The defaults come first so that the update can replace them: `{ id: 'a' }` becomes a pending
  // row labelled `a`.
  if (!known) return [...rows, { label: update.id, state: 'pending', ...given(update) }];
  const { id, label, state } = known;
  // An update to active starts the row over: its old value, note and skip reason go, even if it
  // was active already.
  const kept = update.state === 'active' ? { id, label, state } : known;
  return rows.map((row) => (row === known ? { ...kept, ...given(update) } : row));
}

type Given<Fields> = { [Name in keyof Fields]: Exclude<Fields[Name], null> };

/** Without the fields that are absent or null. */
function given<Fields extends object>(fields: Fields): Given<Fields> {
  // The loose `!=` drops both null and undefined, but keeps an empty string, which does replace an
  // older value.
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value != null)) as Given<Fields>;
}
