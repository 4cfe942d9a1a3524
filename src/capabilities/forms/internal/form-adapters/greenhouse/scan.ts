import { createLogger } from '../../../../../platform/logging/index.ts';
import { computeCoverage, excludedElements, formControls } from '../coverage.ts';
import { attributeSelector } from '../css-text.ts';
import {
  ACTION_FOR_ROLE,
  type AdapterScanResult,
  type FieldRole,
  type FieldTarget,
  type FormField,
} from '../form-adapter.ts';
import type { Control } from '../page-controls/control.ts';
import type { PageDocument, PageElement } from '../page-document.ts';
import { backendIds, roleForRenderedControl } from '../rendered-control.ts';
import type { GreenhouseQuestion, GreenhouseSchemaField } from './embed-schema.ts';
import exclusions from './exclusions.json' with { type: 'json' };

interface ScanInput {
  controls: readonly Control[];
  dom: PageDocument;
  questions?: readonly GreenhouseQuestion[] | undefined;
}

const ROLES: Record<string, FieldRole> = {
  textarea: 'textarea',
  input_file: 'file',
  multi_value_single_select: 'select',
  multi_value_multi_select: 'select',
};

const log = createLogger('greenhouse');

/** The questions of the job first, then what only the page has. */
export function scanGreenhouse({ controls, dom, questions = [] }: ScanInput): AdapterScanResult {
  const result: AdapterScanResult = { fields: [], targets: new Map() };
  const formRoot = findFormRoot(dom);
  if (!formRoot) {
    log.debug('greenhouse scan: no form root');
    return result;
  }
  const add = (field: FormField, target?: FieldTarget) => {
    result.fields.push(field);
    if (target) result.targets.set(target.id, target);
  };
  const idOf = backendIds(controls);
  const targetOf = (id: string, shared: Shared, element: PageElement): FieldTarget => ({
    ...{ id, ...shared, action: ACTION_FOR_ROLE[shared.role] },
    ...{ ...idOf(element), css: attributeSelector('id', element.id) },
  });
  const known = new Set<string>();
  let conditional = 0;
  for (const question of questions) {
    for (const schemaField of question.fields) {
      known.add(schemaField.name);
      const { name } = schemaField;
      const element = dom.querySelector(attributeSelector('id', name));
      const shared = sharedBySchema(question, schemaField);
      if (!element) {
        conditional++;
        add({ id: `gh:${name}`, ...shared, conditional: true });
        continue;
      }
      const id = `gh:${name}`;
      const widget = shared.role === 'select' ? 'react-select' : widgetOf(element);
      add({ id, ...shared }, { ...targetOf(id, shared, element), ...(widget && { widget }), provenance: 'schema' });
    }
  }
  const excluded = excludedElements(formRoot, exclusions);
  for (const element of formControls(formRoot)) {
    if (element.id === '' || excluded.has(element) || known.has(element.id)) continue;
    const shared = sharedByPage(dom, element);
    const widget = widgetOf(element);
    const target = targetOf(element.id, shared, element);
    add({ id: element.id, ...shared }, { ...target, ...(widget && { widget }), provenance: 'rendered' });
  }
  const schema = questions.reduce((sum, { fields }) => sum + fields.length, 0);
  const coverage = computeCoverage({ formRoot, result, exclusions, schema, conditional });
  log.debug(
    `greenhouse scan: ${result.fields.length} fields (schema=${schema}, conditional=${conditional}, unseen=${coverage.unseen})`,
  );
  if (coverage.unseen > 0) {
    log.warn(`greenhouse scan: ${coverage.unseen} unseen controls: ${coverage.unseenIds.join(', ')}`);
  }
  return { ...result, coverage };
}

type Shared = Omit<FormField, 'id' | 'options'> & { options?: readonly string[] };

function findFormRoot(dom: PageDocument): PageElement | null | undefined {
  const isApplication = (form: PageElement) => form.querySelector('[id="first_name"]');
  return dom.querySelector('form#application-form') ?? [...dom.querySelectorAll('form')].find(isApplication);
}

/** A file and the text that can take its place answer one question. */
function sharedBySchema({ label, required, fields }: GreenhouseQuestion, field: GreenhouseSchemaField): Shared {
  const hasAlternative = fields.length === 2;
  return {
    label: hasAlternative && field.type === 'textarea' ? `${label} (text)` : label,
    role: ROLES[field.type] ?? 'text',
    ...(required && { required }),
    ...(field.type === 'multi_value_multi_select' && { selectionMode: 'multiple' }),
    ...(field.options.length > 0 && { options: field.options }),
    ...(hasAlternative && { requiredAlternativeGroup: `gh:${label}` }),
  };
}

function sharedByPage(dom: PageDocument, element: PageElement): Shared {
  const text = dom.querySelector(`label${attributeSelector('for', element.id)}`)?.textContent.trim() ?? '';
  return {
    label: text.replace(/\s*\*+$/, ''),
    role: element.closest('.select__control') ? 'select' : roleForRenderedControl(element),
    ...(text.endsWith('*') && { required: true }),
  };
}

function widgetOf(element: PageElement): FieldTarget['widget'] {
  if (element.closest('.select__control')) return 'react-select';
  return element.closest('.iti') ? 'phone' : undefined;
}
