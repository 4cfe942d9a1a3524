import { createLogger } from '../../../../platform/logging/index.ts';
import { normalizeName } from '../../../../shared/normalize-name.ts';
import { computeCoverage } from './coverage.ts';
import { ACTION_FOR_ROLE, type AdapterScanResult, type FieldTarget, type FormField } from './form-adapter.ts';
import type { PageElement } from './page-document.ts';

/** A question of a vendor's form. */
export interface Entry {
  field: FormField;
  /** Missing while the page does not show the control. */
  target?: FieldTarget;
}

interface Option {
  /** Unique within its field. */
  id: string;
  text: string;
  backendId?: number;
}

type Vendor = 'greenhouse' | 'ashby' | 'lever';

interface VendorForm {
  vendor: Vendor;
  formRoot: PageElement;
  /** Selectors of what is no field. */
  exclusions: readonly string[];
  /** What the vendor's own definition has. */
  defined: readonly Entry[];
  /** What only the page has. */
  rendered: readonly Entry[];
}

/** For a page of the vendor that shows no form. */
export function noForm(vendor: Vendor): AdapterScanResult {
  createLogger(vendor).debug(`${vendor} scan: no form root`);
  return { fields: [], targets: new Map() };
}

/** The result of a scan. Controls that no entry stands for are logged: they never fail it. */
export function vendorResult({ vendor, formRoot, exclusions, defined, rendered }: VendorForm): AdapterScanResult {
  const log = createLogger(vendor);
  const entries = [...defined, ...rendered];
  const targets = new Map(entries.flatMap(({ target }) => (target ? [[target.id, target] as const] : [])));
  const conditional = defined.filter(({ target }) => !target).length;
  const schema = defined.length;
  const coverage = computeCoverage({ formRoot, result: { targets }, exclusions, schema, conditional });
  const { unseen, unseenIds } = coverage;
  log.debug(
    `${vendor} scan: ${entries.length} fields (schema=${schema}, conditional=${conditional}, unseen=${unseen})`,
  );
  if (unseen > 0) log.warn(`${vendor} scan: ${unseen} unseen controls: ${unseenIds.join(', ')}`);
  return { fields: entries.map(({ field }) => field), targets, coverage };
}

/** A question that is answered by checkboxes or radio buttons. A text that two options share means the first. */
export function groupEntry(
  shared: Omit<FormField, 'options'>,
  options: readonly Option[],
  rest: Pick<FieldTarget, 'css' | 'provenance'>,
): Entry {
  const found = options.flatMap(({ id, backendId }) => (backendId === undefined ? [] : [[id, backendId] as const]));
  return {
    field: { ...shared, options: options.map(({ id, text }) => ({ id, text })) },
    target: {
      ...{ ...shared, ...rest, action: ACTION_FOR_ROLE[shared.role] },
      options: options.map(({ text }) => text),
      optionTargets: new Map(found),
      optionTextToId: new Map(options.toReversed().map(({ id, text }) => [normalizeName(text), id])),
    },
  };
}
