/*
 * Covers the end of a fill run: notes for the activity panel, the press that sends the form or
 * leads to its next step, and a last look for required questions without an answer. Submitting
 * checks the page and finds the control first, then sets a watch on that control, clicks it and
 * asks the same node what the page rejected. Finishing reads the current answers through the
 * index's adapter and hands the empty ones back to the model. Failures while submitting or reading
 * a field are caught here, so they do not end the run.
 */
import Type, { type Static } from 'typebox';
import { type ToolResult, toolText } from '../../../../../platform/tool-base/index.ts';
import { errorMessage } from '../../../../../shared/error-message.ts';
import type { FieldTarget } from '../../form-adapters/form-adapter.ts';
import { createPrivateLogger } from '../../private-log.ts';
import type { FieldIndex } from '../field-index.ts';
import type { FillRun } from '../fill-run.ts';
import { ZivraHarnessTool } from '../harness-tool.ts';
import { findNavAction } from '../nav-action.ts';
import { NoParams, PageTool, withDialogs } from './page-tool.ts';
import { isOffNode, readInvalidNode, watchInvalidNode } from './submit.page.js';

/**
 * A row needs only its id; label, state and the rest may be left out.
 */
const Row = Type.Object({
  id: Type.String({ description: "The field's id from scan_form." }),
  label: Type.Optional(Type.String()),
  state: Type.Optional(Type.Enum(['pending', 'active', 'filled', 'skipped', 'error'])),
  value: Type.Optional(Type.String()),
  note: Type.Optional(Type.String()),
  skipReason: Type.Optional(Type.Enum(['no_profile_data', 'ambiguous', 'unsupported_widget'])),
});
const UpdatePanelParams = Type.Object({
  ops: Type.Array(
    Type.Union([
      Type.Object({
        op: Type.Literal('status'),
        headline: Type.String(),
        detail: Type.Optional(Type.String()),
      }),
      Type.Object({ op: Type.Literal('progress'), current: Type.Number(), total: Type.Number() }),
      Type.Object({ op: Type.Literal('fields'), fields: Type.Array(Row) }),
      Type.Object({ op: Type.Literal('log'), text: Type.String() }),
    ]),
  ),
});

const log = createPrivateLogger('fill-tools');

/**
 * Implements run directly instead of the act of a PageTool, as it needs nothing but the panel.
 */
export class UpdatePanelTool extends ZivraHarnessTool<Static<typeof UpdatePanelParams>> {
  readonly name = 'update_panel';
  readonly label = 'Update fill activity';
  readonly description =
    'Add a status or a note to the activity that the user watches. "status" sets its headline, "progress" its counter, "log" adds a line, and "fields" tells why fields were skipped. The fields and what became of them are there already: never repeat them, and never call a field filled that no tool has filled.';
  readonly parameters = UpdatePanelParams;
  readonly privacy = { scrubResult: true, maskImages: false };

  async run({ ops }: Static<typeof UpdatePanelParams>, fill: FillRun): Promise<ToolResult> {
    if (ops.length > 0) fill.panel(ops);
    return toolText({ ok: true });
  }
}

export class SubmitTool extends PageTool<typeof NoParams> {
  readonly name = 'submit';
  readonly label = 'Submit the application';
  readonly description =
    'Press the button that sends the form on the current page, or the one that leads to its next step. Call it only when the user asked to submit. Read the page afterwards: it may show errors or a further step.';
  readonly parameters = NoParams;

  protected async act(_params: unknown, fill: FillRun): Promise<ToolResult> {
    const refuse = (error: string) => toolText({ ok: false, error });
    // Declared outside the try because the branches below need it. It can be nothing, the string
    // 'unclear', a key to press, or a button with its type and backendId.
    let control: Awaited<ReturnType<typeof findNavAction>>;
    try {
      // The user's yes was for the page that they saw, and that was scanned.
      await fill.requirePageOfCall?.();
      // Throws are the way these checks say no. They stand before the search for a control, so
      // nothing is pressed on a page that fails them.
      await (await fill.index()).requireDocument();
      // A control already agreed on is taken first, and the page is searched only without one. ??
      // tests what take() returns before it is awaited, so a promise that resolves to undefined
      // would not lead to the search.
      control = await (fill.agreed?.take(fill) ?? findNavAction(fill));
    } catch (error) {
      return refuse(errorMessage(error));
    }
    if (!control) return refuse('no submit/next control found');
    // Must stay ahead of the 'key' in control test, since the in operator throws on a string.
    if (control === 'unclear') {
      return refuse(
        'This page can also place an order. Click the button that is meant, then call submit if that is refused.',
      );
    }
    // A key press has no node that could be asked for rejected answers, so the result carries
    // advice instead of a confirmed click.
    if ('key' in control) {
      const asked = await withDialogs(fill.bridge, () => fill.bridge.keyboardPress(control.key));
      return toolText({ ok: true, ...asked, advice: ONLY_KEY });
    }
    const { type, backendId } = control;
    try {
      // Asked before the click, so that a button that is off gives a clear reason and not a press
      // without effect.
      if (await fill.bridge.callOnRef(backendId, isOffNode)) {
        return refuse('not sent: the page keeps the button off until it has other answers');
      }
      // Has to come before the click, because readInvalidNode asks the same node afterwards.
      await fill.bridge.callOnRef(backendId, watchInvalidNode);
      const asked = await withDialogs(fill.bridge, () => fill.bridge.click(backendId));
      log.info(`submit: clicked ${type} nav`);
      const invalid = await fill.bridge.callOnRef(backendId, readInvalidNode).catch(() => null); // the page has gone on
      // Null, from a node that can no longer be asked, and an empty list both count as sent. Only
      // named answers turn the click into a refusal.
      if (Array.isArray(invalid) && invalid.length > 0) {
        return refuse(`not sent: the page wants another answer for ${JSON.stringify(invalid)}`);
      }
      return toolText({ ok: true, ...asked });
    } catch (error) {
      log.warn(`submit: click failed: ${errorMessage(error)}`);
      return refuse(errorMessage(error));
    }
  }
}

/**
 * May stand below the class that uses it, since it is read when act runs and by then the module
 * has been evaluated.
 */
const ONLY_KEY =
  'Only a key was pressed. If the page has not taken it, click the button that is meant, then call submit.';

const DoneParams = Type.Object({ status: Type.Enum(['submitted', 'ready_to_submit', 'stuck']) });

/**
 * The status is only logged; it changes neither the check for empty answers nor the result.
 */
export class DoneTool extends PageTool<typeof DoneParams> {
  readonly name = 'done';
  readonly label = 'Finish fill run';
  readonly description =
    'Finish the work on a form. Call it exactly once, after you have told the user of every field that is left open. "required_empty" in the result lists questions that still need an answer.';
  readonly parameters = DoneParams;

  protected async act({ status }: Static<typeof DoneParams>, fill: FillRun): Promise<ToolResult> {
    const required = await readRequiredEmpty(fill);
    fill.panel([{ op: 'status', headline: 'Finishing up…' }]);
    log.info(`done: status=${status} (required_empty=${required?.length ?? 0})`);
    // A missing required_empty means that answers cannot be read here, while [] means that none
    // was found empty. The log shows 0 for both.
    return toolText({ ok: true, ...(required && { required_empty: required }) });
  }
}

/** Undefined where the adapter cannot read answers. */
async function readRequiredEmpty(fill: FillRun): Promise<{ id: string; label: string }[] | undefined> {
  const index = await fill.index();
  if (!index.adapter.readValue) return undefined;
  // Required fields of any other provenance are left out of the check.
  const required = index.targets().filter((it) => it.required && it.provenance === 'schema');
  // Reads run side by side and keep their order. One failed read does not reject the whole, as
  // readValue below catches it.
  const read = await Promise.all(
    required.map(async (target) => ({ target, value: await readValue(fill, index, target) })),
  );
  // A field that could not be read is not reported as empty, since nothing is known about it.
  const known = read.filter(({ value }) => value !== undefined);
  // Blanks alone count as empty. value! holds because unreadable fields were filtered out just
  // before.
  const isEmpty = ({ value }: (typeof known)[number]) => value!.trim() === '';
  const single = known.filter((it) => !it.target.requiredAlternativeGroup && isEmpty(it));
  const groups = Map.groupBy(
    known.filter(({ target }) => target.requiredAlternativeGroup),
    ({ target }) => target.requiredAlternativeGroup!,
  );
  // Fields that are alternatives to each other count as one question, open only while all readable
  // members are empty. With "Resume" and "Resume text" in group g1, both blank, the entry is {id:
  // 'g1', label: 'Resume'}, the shortest label; once either has text, g1 is not listed. The id
  // here is the group's and not a field's.
  return [
    ...single.map(({ target: { id, label } }) => ({ id, label })),
    ...[...groups]
      .filter(([, members]) => members.every(isEmpty))
      .map(([id, members]) => ({
        id,
        label: members.map(({ target }) => target.label).toSorted((a, b) => a.length - b.length)[0]!,
      })),
  ];
}

/** Undefined where the field cannot be read. */
async function readValue(fill: FillRun, index: FieldIndex, target: FieldTarget) {
  try {
    // The await inside the try matters: returning the bare promise would let a rejection pass the
    // catch.
    return await index.adapter.readValue?.(fill.bridge, target);
  } catch (error) {
    // Names the field and the error, but not the answer.
    log.warn(`done: readValue failed for ${target.label}: ${errorMessage(error)}`);
    return undefined;
  }
}
