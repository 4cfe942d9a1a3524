/*
 * Matches the targets of a scan with the controls of the form and counts what is left. The targets
 * take their controls from one shared set, in the order of the map, so a control counts once, for
 * the first target that reaches it. The helpers that list controls and exclusions also serve scans
 * that look for leftovers themselves.
 */
import type { AdapterScanResult, FieldTarget, ScanCoverage } from './form-adapter.ts';
import type { PageElement } from './page-document.ts';

interface CoverageInput {
  formRoot: PageElement;
  result: Pick<AdapterScanResult, 'targets'>;
  /** Selectors of what is no field. */
  exclusions: readonly string[];
  /**
   * This count and the next are passed on as given.
   */
  schema: number;
  conditional: number;
}

/**
 * The order matters: the first that a control has names it among the unseen.
 */
const IDENTIFIERS = ['id', 'name', 'data-control-id'];

/** Tells which controls of the form no field stands for. Such a form is not read in full. */
export function computeCoverage({ formRoot, result, exclusions, schema, conditional }: CoverageInput): ScanCoverage {
  const excluded = excludedElements(formRoot, exclusions);
  const open = new Set(formControls(formRoot).filter((control) => !excluded.has(control)));
  const coverage = { schema, claimed: 0, rendered: 0, conditional, groupedOptions: 0 };
  for (const target of result.targets.values()) {
    const byCss = new Set(target.css ? select(formRoot, target.css) : []);
    const ids = new Set([target.id, ...(target.optionTargets?.keys() ?? [])]);
    const reached = [...open].filter(
      (control) => byCss.has(control) || identifiersOf(control).some((id) => ids.has(id)),
    );
    // A target counts nowhere if it reaches nothing, or nothing that is still open.
    if (reached.length === 0) continue;
    for (const control of reached) open.delete(control);
    coverage[isOfSchema(target) ? 'claimed' : 'rendered']++;
    // Three radios of one field add 1 above and 2 here. So claimed, rendered, grouped and unseen
    // together make up the number of controls that are not excluded.
    coverage.groupedOptions += reached.length - 1;
  }
  const unseenIds = Array.from(open, (control) => identifiersOf(control)[0] ?? '');
  return { ...coverage, unseen: unseenIds.length, unseenIds };
}

/** All that can take an answer. */
export function formControls(formRoot: PageElement): PageElement[] {
  return select(formRoot, 'input, textarea, select').filter(
    (control) => !(control.localName === 'input' && control.getAttribute('type')?.toLowerCase() === 'hidden'),
  );
}

export function excludedElements(formRoot: PageElement, exclusions: readonly string[]): Set<PageElement> {
  return new Set(exclusions.flatMap((css) => select(formRoot, css)));
}

function isOfSchema({ provenance }: FieldTarget): boolean {
  // A target without a provenance counts as rendered.
  return provenance === 'schema';
}

function identifiersOf(control: PageElement): string[] {
  return IDENTIFIERS.map((name) => control.getAttribute(name) ?? '').filter(Boolean);
}

/** Nothing for a selector that the parser refuses. */
function select(root: PageElement, css: string): PageElement[] {
  // One bad selector must not end the scan. Its target can still be reached by an identifier.
  try {
    return [...root.querySelectorAll(css)];
  } catch {
    return [];
  }
}
