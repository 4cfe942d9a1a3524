/*
 * Turns a snapshot and the events after it into the next snapshot, leaving the given one as it
 * was. A replay applies one event after another, skipping those of another epoch or an old
 * revision. Null means deleted and ends the replay.
 */
import type { WorkspaceEvent, WorkspaceSnapshot } from '../../src/shared/platform-contracts/workspace.ts';

/** Null once the workspace is deleted. */
export function applyWorkspaceChange(
  snapshot: WorkspaceSnapshot,
  { revision, change }: WorkspaceEvent,
): WorkspaceSnapshot | null {
  switch (change.type) {
    case 'deleted':
      return null;
    case 'snapshot':
      return change.snapshot;
    case 'selection':
      return { ...snapshot, revision, panel: change.panel };
    case 'resource': {
      const resources = [...snapshot.resources];
      const index = resources.findIndex(({ id }) => id === change.resource.id);
      // A known id keeps its place in the list; for a new one the index -1 becomes the length,
      // which appends.
      resources.splice(index < 0 ? resources.length : index, 1, change.resource);
      return { ...snapshot, revision, resources };
    }
  }
}

/** What the snapshot does not hold yet. Revisions compare only within one epoch. */
export function replayEvents(snapshot: WorkspaceSnapshot, events: WorkspaceEvent[]): WorkspaceSnapshot | null {
  let current: WorkspaceSnapshot | null = snapshot;
  for (const event of events) {
    if (!current) return null;
    // Each applied event raises the bar: from revision 5, the events 4, 6, 6 and 7 leave only 6
    // and 7 to apply.
    if (event.epoch === snapshot.epoch && event.revision > current.revision) {
      current = applyWorkspaceChange(current, event);
    }
  }
  return current;
}
