import type { AXNode } from '../../../../shared/web/ax-tree.ts';
import type { BrowserBridge } from '../browser-bridge.port.ts';
import type { FillActionEnv, FillPlanItem } from '../fill-tools/fill-actions.ts';
import type { Control } from './page-controls/control.ts';
import type { PageDocument } from './page-document.ts';

export type FieldRole =
  'text' | 'textarea' | 'number' | 'select' | 'checkbox' | 'radio' | 'file' | 'radio-group' | 'checkbox-group';

export type FieldAction = 'type' | 'select' | 'upload' | 'radio' | 'checkbox';

export const ACTION_FOR_ROLE: Record<FieldRole, FieldAction> = {
  text: 'type',
  textarea: 'type',
  number: 'type',
  select: 'select',
  checkbox: 'checkbox',
  'checkbox-group': 'checkbox',
  radio: 'radio',
  'radio-group': 'radio',
  file: 'upload',
};

/** One answer to a question with several controls. */
export interface FormOption {
  /** Unique within its field. */
  id: string;
  text: string;
}

/** A field as the model sees it, word for word. What is not so is absent. */
export interface FormField {
  id: string;
  /** For display only. It identifies nothing. */
  label: string;
  role: FieldRole;
  required?: boolean;
  /** Texts for one control, records for a group. */
  options?: readonly string[] | readonly FormOption[];
  /** There are more. */
  optionsTruncated?: boolean;
  /** The tools cannot fill it. */
  needsInput?: boolean;
  maxLength?: number;
  selectionMode?: 'single' | 'multiple';
  /** The page does not show it yet: that depends on another answer. */
  conditional?: boolean;
  /** Fields that share it answer one required question together. */
  requiredAlternativeGroup?: string;
}

/** How a field is filled. It never leaves the tools. */
export interface FieldTarget
  extends Pick<
    FormField,
    | 'id'
    | 'label'
    | 'role'
    | 'required'
    | 'needsInput'
    | 'maxLength'
    | 'selectionMode'
    | 'optionsTruncated'
    | 'requiredAlternativeGroup'
  > {
  action: FieldAction;
  /** All of them, unless they are truncated. */
  options?: readonly string[];
  backendId?: number;
  /** Finds the control on the page. */
  css?: string;
  /** Whether the vendor's own definition of the form has it, or only the page. */
  provenance?: 'schema' | 'rendered';
  widget?: 'react-select' | 'phone' | 'typeahead' | 'yesno';
  /** Of a group: the control of each option, by the id of the option. */
  optionTargets?: ReadonlyMap<string, number>;
  /** Of a group: the id of each option, by its text as `normalizeName` folds it. */
  optionTextToId?: ReadonlyMap<string, string>;
}

/** An input for files, found by one of the two. */
export interface UploadTarget {
  refId: string;
  label: string;
  css?: string;
  backendId?: number;
}

/** How many of the form's controls a scan has found. */
export interface ScanCoverage {
  /** Fields of the vendor's definition. */
  schema: number;
  claimed: number;
  rendered: number;
  conditional: number;
  groupedOptions: number;
  unseen: number;
  unseenIds: string[];
}

export interface AdapterScanResult {
  fields: FormField[];
  /** By the id of the field. */
  targets: Map<string, FieldTarget>;
  coverage?: ScanCoverage;
}

/** What a server answered. */
export interface PageResponse {
  status: number;
  body: string;
}

export type PageFetch = (
  url: string,
  options?: { method?: 'GET' | 'POST'; headers?: Record<string, string>; body?: string; redirect?: 'follow' | 'error' },
) => Promise<PageResponse>;

/** One state of a page, for all adapters of a scan. Each part is read when it is first asked for, and once. */
export interface PageReader {
  readonly url: string;
  axNodes(): Promise<AXNode[]>;
  /** Nothing when the page gives none. */
  domHtml(): Promise<string | undefined>;
  dom(): Promise<PageDocument | undefined>;
  controls(): Promise<Control[]>;
  snapshot(interactiveOnly: boolean): Promise<string>;
  /** Ends with the run. */
  fetch: PageFetch;
}

export type AdapterAction = (
  env: FillActionEnv,
  item: FillPlanItem,
  target?: FieldTarget,
) => Promise<{ actualValue?: string; advice?: string }>;

export type ActionTable = Readonly<Record<FieldAction, AdapterAction>>;

/**
 * Knows one kind of form. `detect`, `prepare` and `scan` run in a thread of their own and know the page from its reader
 * alone. Failures name fields and counts, never a value.
 */
// biome-ignore lint/suspicious/noExplicitAny: only the adapter itself knows its definitions
export interface FormAdapter<Schema = any> {
  id: 'greenhouse' | 'ashby' | 'lever' | 'generic' | 'legacy';
  detect(page: PageReader): Promise<boolean>;
  /** The vendor's definition of the form. */
  prepare?(page: PageReader): Promise<Schema | undefined>;
  /** Without a field, the next adapter has its turn. */
  scan(page: PageReader, schema?: Schema): Promise<AdapterScanResult>;
  actions: ActionTable;
  /** What a dropdown offers now. */
  readOptions(bridge: BrowserBridge, target: FieldTarget | undefined, label: string): Promise<string[] | null>;
  uploadTargets(bridge: BrowserBridge): Promise<UploadTarget[]>;
  /** The answer that the page holds, "" for none. */
  readValue?(bridge: BrowserBridge, target: FieldTarget): Promise<string>;
  /** Waits until the page has taken an answer in. */
  settle?(bridge: BrowserBridge): Promise<void>;
}
