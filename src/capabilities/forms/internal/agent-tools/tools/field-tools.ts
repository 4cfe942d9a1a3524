/*
 * Lets a model read a form and answer its fields, by profile attribute, by literal value or by
 * choosing an option. A scan goes through the run's shared index, and the other tools call
 * ensure() on that index before they look a field up by id or label. Fill requests pass through
 * planFor and choices through choiceOf; both give either an item to execute or an error. Items
 * then go to executeFillPlan, whose results outcomeOf cuts down to ok, advice and error. A request
 * turned down by these checks comes back as a result with ok: false, so the model can correct
 * itself and go on.
 */
import Type, { type Static } from 'typebox';
import { type ToolResult, toolText } from '../../../../../platform/tool-base/index.ts';
import { errorMessage } from '../../../../../shared/error-message.ts';
import { normalizeName } from '../../../../../shared/normalize-name.ts';
import { identifiesNobody } from '../../../../../shared/private-values.ts';
import type { FillPlanItem, FillResult } from '../../fill-tools/fill-actions.ts';
import type { FieldTarget } from '../../form-adapters/form-adapter.ts';
import { checkedBy } from '../../form-adapters/generic-actions.ts';
import { SELECT_ALL } from '../../form-adapters/widgets/index.ts';
import { createPrivateLogger } from '../../private-log.ts';
import type { BuiltItem, FieldIndex } from '../field-index.ts';
import { executeFillPlan } from '../fill-plan.ts';
import type { FillRun } from '../fill-run.ts';
import { hasAttribute, resolveProfileValue } from '../profile/candidate-profile.ts';
import { takeChosenSender } from '../sending-guard.page.js';
import { NoParams, PAGE_PICTURE, PageTool, refusePdf } from './page-tool.ts';

const SNAPSHOT_REF = /^(?:g:)?f\d+[:@]|^@?e\d+$/;

const log = createPrivateLogger('fill-tools');

export class ScanFormTool extends PageTool<typeof NoParams> {
  readonly name = 'scan_form';
  readonly label = 'Scan form';
  readonly description =
    'Read the form on the current page. Gives its fields, the names of the attributes in the user\'s profile, and a masked screenshot where one can be taken. Each field is {id, label, role, required?, options?}: every other tool takes the id, the label is for display. Groups have an id for each option, for choose. "values" holds what you may see of the profile; names, e-mail, phone and address are put in by the tools and never shown to you. "Address" is the city, state, postal code and country in one line, without a street. Scan again after the page has changed, since ids of an older scan no longer hold.';
  readonly parameters = NoParams;
  override readonly privacy = { scrubResult: true, maskImages: true, optionalImages: true };

  protected async act(_params: unknown, fill: FillRun): Promise<ToolResult> {
    // Nothing is returned here, so this can stop the scan only by throwing. It stands first so
    // that neither the page nor the index is touched in that case.
    await refusePdf(fill.bridge);
    await fill.bridge.evaluate(takeChosenSender); // it may have been for what the page showed before
    const { fields, adapter, coverage } = await (await fill.index()).scan();
    // The panel gets ids and labels; options and the other details of a field go to the model
    // alone.
    fill.panel([
      { op: 'log', text: `Read ${fields.length} form fields.` },
      { op: 'fields', fields: fields.map(({ id, label }) => ({ id, label })) },
    ]);
    const attributes = fill.candidate.attributeNames();
    const values = fill.candidate.visibleValues();
    // Of fields, attributes and values the log gets the counts, since the values come from the
    // user's profile.
    const counts = `fields=${fields.length} attributes=${attributes.length} values=${Object.keys(values).length}`;
    log.debug(`scan_form: ${counts} adapter=${adapter} ${JSON.stringify(coverage ?? {})}`);
    // The coverage key is left out when the adapter reports none, so the model does not see an
    // empty entry.
    const { content } = toolText({ fields, attributes, values, adapter, ...(coverage && { coverage }) });
    return { content: [...content, PAGE_PICTURE] };
  }
}

const GetOptionsParams = Type.Object({
  id: Type.Optional(Type.String({ description: "The field's id from scan_form." })),
  field: Type.Optional(Type.String({ description: "The field's label." })),
});

export class GetOptionsTool extends PageTool<typeof GetOptionsParams> {
  readonly name = 'get_options';
  readonly label = 'Read field options';
  readonly description =
    'List the options of a dropdown or a group. scan_form gives them for most fields, so call this only where they were truncated (optionsTruncated) or are missing.';
  readonly parameters = GetOptionsParams;

  protected async act({ id, field: name }: Static<typeof GetOptionsParams>, fill: FillRun): Promise<ToolResult> {
    // With || an empty id falls through to the label. With neither, the handle is '' and the
    // lookup decides what becomes of it.
    const handle = id || name || '';
    const index = await fill.index();
    await index.ensure();
    const target = index.target(handle);
    const field = target?.label ?? handle;
    const refuse = (error: string) => toolText({ ok: false, field, error });
    // Applies only to an id that the index does not know. A known id of the same shape passes, and
    // a label is not tested at all.
    if (id && !target && SNAPSHOT_REF.test(id)) {
      return refuse('Use a scan_form field id, not a snapshot ref — re-scan the form');
    }
    // The scanned list is good enough only when it is complete and not empty. A truncated or empty
    // one leads to a live read below.
    const known = target && !target.optionsTruncated && target.options?.length ? target.options : null;
    if (known) return toolText({ ok: true, field, options: known });
    // backendId is compared with undefined, so 0 would count as a handle, while an empty css does
    // not. A field that the index does not know is not refused here: it goes on to the adapter
    // with its name alone.
    if (target && target.backendId === undefined && !target.css) {
      return refuse('field has no live option target — re-scan the form');
    }
    try {
      const options = await index.adapter.readOptions(fill.bridge, target, field);
      // An empty array is truthy and so is reported as ok with no options; null or undefined
      // becomes a refusal.
      return options ? toolText({ ok: true, field, options }) : refuse('no readable options for field');
    } catch (error) {
      log.warn(`get_options: ${field}: ${errorMessage(error)}`);
      return refuse(errorMessage(error));
    }
  }
}

/**
 * All four keys are optional in the schema. That a handle is given, and exactly one of attribute
 * and value, is checked in planFor, which can answer with a readable error.
 */
const Mapping = Type.Object({
  id: Type.Optional(Type.String({ description: "The field's id from scan_form." })),
  label: Type.Optional(Type.String({ description: 'Only where a field has no id.' })),
  attribute: Type.Optional(Type.String({ description: 'The name of a profile attribute.' })),
  value: Type.Optional(Type.String({ description: 'The answer itself.' })),
});
type Mapping = Static<typeof Mapping>;

const VALUE_RULE =
  'Pass either an attribute, whose value the tool puts in without showing it to you, or a value, and never both. A value is only for an answer that the user gave you for this once, or for a text about nothing that identifies the user. Facts of the profile always go by attribute.';

export class FillFieldTool extends PageTool<typeof Mapping> {
  readonly name = 'fill_field';
  readonly label = 'Fill field';
  readonly description =
    `Fill one field. Call it for all fields in one message where you can: they are filled in turn, and the user waits less. ${VALUE_RULE} An editor keeps the lines that others wrote in it: yours come into its empty first line or to its end. To replace them, press ${SELECT_ALL} and Delete in it before. Returns {ok, field, advice?, error?}.`;
  readonly parameters = Mapping;

  protected async act(mapping: Mapping, fill: FillRun, signal: AbortSignal): Promise<ToolResult> {
    const plan = await planFor(fill, mapping);
    if ('error' in plan) {
      const { label, error, row } = plan;
      // A row exists only once the index has been asked about the field. A request without an id,
      // or with both attribute and value, leaves the panel as it is.
      if (row) fill.panel([{ op: 'fields', fields: [row] }]);
      return toolText({ ok: false, ...(label && { field: label }), error });
    }
    return toolText(await fillAlone(fill, plan.item, signal, 'fill failed'));
  }
}

const FillFieldsParams = Type.Object({ fields: Type.Array(Mapping) });

export class FillFieldsTool extends PageTool<typeof FillFieldsParams> {
  readonly name = 'fill_fields';
  readonly label = 'Fill fields';
  readonly description =
    `Fill several fields, in the given order. fill_field lets you look at each result before you go on. ${VALUE_RULE} Returns a result for each field, in the same order; one that fails stops none of the others.`;
  readonly parameters = FillFieldsParams;

  protected async act({ fields }: Static<typeof FillFieldsParams>, fill: FillRun, signal: AbortSignal) {
    // Holds one entry for each mapping, failed ones included, because the answer must line up with
    // the request.
    const plans: Plan[] = [];
    // All mappings are planned before the first field is filled, one after the other on the same
    // index.
    for (const mapping of fields) plans.push(await planFor(fill, mapping));
    const items = plans.flatMap((plan) => ('item' in plan ? [plan.item] : []));
    // With nothing left to fill, the executor is not called.
    const results = items.length > 0 ? await executeFillPlan(fill, await fill.index(), items, signal) : [];
    return toolText(
      plans.map((plan) => {
        // Failed plans take no result from the queue. For A fine, B refused and C fine, the items
        // are [A, C]: A shifts the first result, B reports its own error, C shifts the second.
        // This needs executeFillPlan to return one result per item in the same order.
        if ('error' in plan) return { label: plan.label, ok: false, error: plan.error };
        const { field, ...result } = results.shift()!;
        return { label: field, ...outcomeOf(result, 'fill failed') };
      }),
    );
  }
}

const ChooseParams = Type.Object({
  field_id: Type.String({ description: "The field's id from scan_form." }),
  option: Type.Optional(Type.String({ description: 'The text of the option. "Yes" or "No" for a single checkbox.' })),
  option_id: Type.Optional(Type.String({ description: "The option's id, in a group." })),
});

export class ChooseTool extends PageTool<typeof ChooseParams> {
  readonly name = 'choose';
  readonly label = 'Choose option';
  readonly description =
    'Answer a field with one of its options: for what no profile attribute covers, such as consent, "I agree", "Decline to self-identify" or no thanks to marketing. Never use it to state a fact about the user that the profile does not hold (citizenship, residency, earlier employment, veteran or disability status, criminal history, clearances): ask the user with ask_user.';
  readonly parameters = ChooseParams;

  protected async act(params: Static<typeof ChooseParams>, fill: FillRun, signal: AbortSignal): Promise<ToolResult> {
    // The text wins when both are given. Either may hold an option id, as choiceOf tries the
    // string as an id first.
    const option = params.option || params.option_id || '';
    const index = await fill.index();
    await index.ensure();
    const target = index.target(params.field_id);
    const refuse = (error: string) => toolText({ ok: false, field: target?.label ?? params.field_id, error });
    // The field is checked before the option, so a stale id is reported as such even when the
    // option is missing too.
    if (!target) return refuse('unknown field id — re-scan the form');
    if (target.needsInput) return refuse('field needs manual input');
    if (option === '') return refuse('option is required');
    const choice = choiceOf(target, option);
    return 'error' in choice ? refuse(choice.error) : toolText(await fillAlone(fill, choice, signal, 'choose failed'));
  }
}

/**
 * Turns an option into a plan item. A field with its own target per option is resolved to that
 * option's node; otherwise the field's own node is used, and only a select or a checkbox is
 * accepted.
 */
function choiceOf(target: FieldTarget, option: string): FillPlanItem | { error: string } {
  const { id, label: field, action, role, backendId, css, optionTargets, optionTextToId } = target;
  if (optionTargets && optionTextToId) {
    // An exact id goes before the normalized text. No match gives '', which then finds no target
    // unless an option has that very id.
    const optionId = optionTargets.has(option) ? option : (optionTextToId.get(normalizeName(option)) ?? '');
    const optionBackendId = optionTargets.get(optionId);
    if (optionBackendId === undefined) {
      return { error: `no such option (field has ${optionTargets.size} options; pass an option id from scan_form)` };
    }
    // Looks the text up backwards from the id. With targets o1→41 and o2→42 and texts yes→o1 and
    // no→o2, the option "o2" gives node 42 and the value "no". An option without a text gets ''.
    const value = [...optionTextToId].find(([, it]) => it === optionId)?.[0] ?? '';
    return { id, field, action, value, optionBackendId };
  }
  const item = { id, field, action, value: option, ...(backendId !== undefined && { backendId }), ...(css && { css }) };
  // The option text of a select is passed on unchecked; whether it exists shows when the plan is
  // executed.
  if (action === 'select') return item;
  // Keeps choose from typing free text into a field, which would go round the attribute rule of
  // the fill tools.
  if (role !== 'checkbox') {
    return { error: `field is a ${role}, not a choice — use fill_field with a profile attribute` };
  }
  return checkedBy(option) === undefined ? { error: 'no such option (a checkbox takes "Yes" or "No")' } : item;
}

type Row = { id: string; label: string; state: 'skipped' | 'error'; note?: string; skipReason?: 'no_profile_data' };
/**
 * Told apart by 'item' in plan. The row is there when the failure concerns a field that the panel
 * should show.
 */
type Plan = { item: FillPlanItem } | { label: string; error: string; row?: Row };

/** What the model asked for, with the real value. */
async function planFor(fill: FillRun, { id, label, attribute, value }: Mapping): Promise<Plan> {
  const handle = id || label || '';
  if (handle === '') return { label: '', error: 'id is required' };
  // True when both are missing and when both are given. An empty string counts as given, so value
  // '' passes here and ends at the empty-answer check below.
  if ((attribute === undefined) === (value === undefined)) {
    return { label: handle, error: 'pass exactly one of attribute or value' };
  }
  const index = await fill.index();
  await index.ensure();
  const target = index.target(handle);
  const name = { id: target?.id ?? handle, label: target?.label ?? handle };
  // The item built with '' serves only to learn what kind of field this is. attribute! holds
  // because the check above leaves exactly one of the two undefined.
  const answer = value ?? attributeValue(fill, attribute!, index.buildItem(handle, ''));
  // Comes before refuseFile, so that a missing answer shows as skipped and not as an error.
  if (answer === '') {
    // The log names the attribute or a fixed placeholder, not the answer itself.
    log.debug(`fill: no value (attribute=${attribute ?? '<value>'}, field=${handle})`);
    const row = { ...name, state: 'skipped', skipReason: 'no_profile_data' } as const;
    return { label: handle, error: 'no value for attribute', row };
  }
  const built = refuseFile(fill, index, handle, answer);
  if ('item' in built) return built;
  log.debug(`fill: refused (field=${handle}): ${built.error}`);
  return { ...built, row: { ...name, label: built.label, state: 'error', note: built.error } };
}

/** A text field would take the name of an attribute that the profile lacks for its value. */
function attributeValue({ candidate }: FillRun, attribute: string, field: BuiltItem): string {
  const record = candidate.enriched();
  const isLacking = !hasAttribute(attribute, record) && !identifiesNobody(attribute); // "Yes" is an answer
  // When no item can be built this is false, and the build error comes up again in refuseFile if
  // there is an answer.
  const isText = 'item' in field && field.item.action === 'type';
  return isLacking && isText ? '' : resolveProfileValue(attribute, record);
}

/** Only the run's own files may leave the computer, and their paths belong nowhere else. */
function refuseFile({ candidate }: FillRun, index: FieldIndex, handle: string, value: string) {
  const built = index.buildItem(handle, value);
  if ('error' in built) return built;
  const { resumePath, coverLetterPath } = candidate.enriched();
  // Either path may be undefined; that never equals a string, so a missing file matches nothing.
  const isOwn = [resumePath, coverLetterPath].includes(value);
  // Both sides must agree: an own path goes into an upload field, any other value into any other
  // kind of field. An own path for a text field is refused, and so is another string for an upload
  // field.
  return isOwn === (built.item.action === 'upload') ? built : { label: built.label, error: 'files go by upload_files' };
}

async function fillAlone(fill: FillRun, item: FillPlanItem, signal: AbortSignal, failure: string) {
  // One item in, so the first result is the one that belongs to it.
  const [result] = await executeFillPlan(fill, await fill.index(), [item], signal);
  const { ok, ...rest } = outcomeOf(result!, failure);
  return { ok, field: item.field, ...rest };
}

/**
 * Advice is kept only on success and the error only on failure. An empty or missing error is
 * replaced by the caller's failure text, so a failed result always says something.
 */
function outcomeOf(
  { ok, advice, error }: Pick<FillResult, 'ok'> & { advice?: string; error?: string },
  failure: string,
) {
  return ok ? { ok, ...(advice && { advice }) } : { ok, error: error || failure };
}
