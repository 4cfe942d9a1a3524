/*
 * Plays the model's part in turns that fill or send the form on the chat's page. Each step
 * compares the last user message with one fixed text and gives null when it differs. Its script
 * yields tool requests, gets each result back and returns the reply. No refusal text is given to
 * `playTurn`, so the scripts deal with failed calls themselves.
 */
import type { Context } from '@earendil-works/pi-ai';
import { lastUserMessage } from './last-user-message.ts';
import { playTurn, type Result, type Script, type StepAnswer } from './scripted-turns.ts';

/** Fills one field of the chat's page from the profile. */
export function browserToolStep(context: Context): StepAnswer | null {
  return answerTo('Fill only my email using your browser tools.', 'chat-browser', fillEmail, context);
}

/** Sends the form of the chat's page. */
export function submitStep(context: Context): StepAnswer | null {
  return answerTo('Submit it.', 'chat-submit', submit, context);
}

/** Fills a field with what the user answers. */
export function askUserStep(context: Context): StepAnswer | null {
  return answerTo('Ask me for my preferred name, then fill it.', 'chat-ask', fillPreferredName, context);
}

/**
 * The prefix begins the ids of the tool calls, as in `chat-submit-0` for the first one.
 */
function answerTo(text: string, prefix: string, script: () => Script, context: Context): StepAnswer | null {
  return lastUserMessage(context).text === text ? playTurn({ prefix, script }, context) : null;
}

interface Scan {
  fields: { id: string; label: string }[];
  attributes: string[];
}

function* fillEmail(): Script {
  const scan = yield { name: 'scan_form' };
  if (scan.isError) return `Browser tool failed: ${scan.text}`;
  const { fields, attributes }: Scan = scan.json;
  // Takes `Email *` but not `Your email`, while the profile attribute has to be exactly `email`,
  // in upper or lower case.
  const field = fields.find(({ label }) => /^email\b/i.test(label));
  const attribute = attributes.find((it) => it.toLowerCase() === 'email');
  if (!field || !attribute) return 'Email field or profile attribute missing.';
  // Names the profile attribute instead of a value, so the script does not handle the address
  // itself.
  const fill = yield { name: 'fill_field', args: { id: field.id, attribute } };
  if (fill.isError) return `Browser tool failed: ${fill.text}`;
  // A call can succeed and still report that the field was not filled.
  if (fill.json.ok !== true) return `Email fill failed: ${fill.text}`;
  const summary = 'Filled the requested email field.';
  yield { name: 'done', args: { status: 'ready_to_submit', summary } }; // the chat refuses it, since it has no such tool
  return 'Email filled directly in chat.';
}

function* submit(): Script {
  const sent = yield { name: 'submit' };
  if (sent.isError) return `Submit failed: ${sent.text}`;
  return sent.json.ok === true ? 'Submitted the application.' : `Submit failed: ${sent.json.error ?? 'unknown'}`;
}

function* fillPreferredName(): Script {
  const names = { field_label: 'Preferred name', attribute_name: 'Preferred Name' };
  const question = { question: 'What name should the form use?', ...names, pii: true };
  const asked = jsonOf(yield { name: 'ask_user', args: question });
  // A cancelled question gives null and an open one another state; neither goes on to fill the
  // field.
  if (asked?.state !== 'answered' || !asked.answer) return 'No answer; left Preferred name blank.';
  const scan: Scan | null = jsonOf(yield { name: 'scan_form' });
  // A failed scan is null here and ends like a form without the field.
  const field = scan?.fields?.find(({ label }) => /^preferred name/i.test(label));
  if (!field) return 'Preferred name field missing.';
  const fill = yield { name: 'fill_field', args: { id: field.id, value: asked.answer } }; // a placeholder, as the model has it
  return jsonOf(fill)?.ok === true ? 'Preferred name filled.' : `Preferred name fill failed: ${fill.text}`;
}

/** Null for a failure, which is a plain text. */
function jsonOf(result: Result) {
  try {
    return result.json;
  } catch {
    return null;
  }
}
