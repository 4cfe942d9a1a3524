import Type from 'typebox';
import { mutate, read, subscribe } from '../sdk/contract.ts';
import { closed, IdText, orNull, text } from '../sdk/schemas.ts';
import { describedObject } from './schemas.ts';

/** One thing in the pane beside a chat. */
export interface WorkspaceResource {
  id: string;
  workspaceKey: string;
  kind: 'browser' | 'record' | 'app-preview' | 'job';
  /** What a card or a preview shows; null for a web page. */
  entityKey: string | null;
  url: string | null;
  title: string;
  /** The resource from which this one was opened. */
  contextResourceId: string | null;
  /** The body of a record card. */
  detail?: string;
  /** The open tab of a web page. */
  live: { tabId: string; loading: boolean } | null;
  /** The view of an open app preview. */
  preview?: { token: string; viewId: string; view: string };
  /** ISO times. */
  createdAt: string;
  updatedAt: string;
}

/** The selection may name a resource that no snapshot lists: a preview of an earlier run. */
export interface WorkspacePanel {
  selectedResourceId: string | null;
}

export interface WorkspaceSnapshot {
  workspaceKey: string;
  /** Revisions compare only within one workspace and one epoch. */
  epoch: string;
  revision: number;
  panel: WorkspacePanel;
  resources: WorkspaceResource[];
  resumeReady: boolean;
}

export interface WorkspaceEvent {
  workspaceKey: string;
  epoch: string;
  revision: number;
  change:
    | { type: 'resource'; resource: WorkspaceResource }
    | { type: 'selection'; panel: WorkspacePanel }
    | { type: 'snapshot'; snapshot: WorkspaceSnapshot }
    | { type: 'deleted' };
}

const WorkspaceKey = text(3, 200);

const NewResource = Type.Union([
  closed({ kind: Type.Literal('job'), id: IdText }),
  closed({
    kind: Type.Literal('browser'),
    url: text(1, 4_096),
    contextResourceId: Type.Optional(orNull(IdText)),
    resourceId: Type.Optional(IdText),
  }),
]);

export const workspaceContracts = {
  'workspace.get': read(closed({ key: WorkspaceKey }), describedObject<WorkspaceSnapshot>()),
  'workspace.attach': mutate(
    closed({ key: WorkspaceKey, requestId: Type.Optional(orNull(IdText)), resource: NewResource }),
    closed({ resourceId: Type.String() }),
  ),
  'workspace.select': mutate(closed({ key: WorkspaceKey, resourceId: orNull(IdText) }), closed({})),
  'workspace.close': mutate(closed({ key: WorkspaceKey, resourceId: IdText }), closed({})),
  'workspace.events': subscribe(closed({}), describedObject<{ kind: 'none' } | WorkspaceEvent>()),
};
