/*
 * Plays the demo's stories with the real tools: reading a job page, filling in its form, writing
 * and installing an app. A story yields a tool request, resumes with the result and returns the
 * closing reply. At every model call playTurn starts it again with the results so far, so a story
 * must ask for the same tools in the same order when it is given the same results.
 */
import { readFileSync } from 'node:fs';
import type { Script } from './scripted-turns.ts';
import { makeFolder, revisionOf, write } from './tool-requests.ts';

const APP = '/apps/applications';
const APP_FILES = { 'manifest.json': 'manifest.json', 'view.js': 'view.page.js', 'check.js': 'check.page.js' };

const openJob = () => ({
  name: 'open_page',
  args: { url: new URL('/fixtures/job.html', process.env.ZIVRA_UI_URL).href },
});

/** Opens the page of a job and tells what it asks for. */
export function* readJob(): Script {
  yield openJob();
  const { snapshot } = (yield { name: 'snapshot', args: { interactive_only: false } }).json;
  const [, title] = /heading "(.*)" \[/.exec(snapshot) ?? [];
  // A wish is a listitem line whose very next line holds its StaticText; list items of another
  // shape are passed over.
  const wishes = [...snapshot.matchAll(/listitem .*\n.*StaticText "(.*)" \[/g)].map(([, text]) => `- ${text}`);
  return `**${title}** asks for this:\n\n${wishes.join('\n')}\n\nShall I **apply**? I take the answers from your profile.`;
}

/** Answers the form of the job from the profile, and sends it once the user agrees. */
export function* applyForJob(): Script {
  yield openJob();
  const { fields, attributes }: { fields: { id: string; label: string }[]; attributes: string[] } = (yield {
    name: 'scan_form',
  }).json;
  for (const { id, label } of fields) {
    // Labels match whatever their case, so "First Name" finds "first name". Without a match the
    // label itself goes out as the attribute, and a fill that is not ok ends the story before
    // anything is submitted.
    const attribute = attributes.find((it) => it.toLowerCase() === label.toLowerCase());
    const answer = /^why/i.test(label)
      ? { value: 'I like books, people and boats.' }
      : { attribute: attribute ?? label };
    const { ok } = (yield { name: 'fill_field', args: { id, ...answer } }).json;
    if (!ok) return `The page asks for this, too: ${label}. Write it into your **Profile**, then ask me again.`;
  }
  const { ok, error } = (yield { name: 'submit' }).json;
  return ok ? 'Your application is sent.' : `The page did not take the application: ${error}`;
}

/** Writes an app, shows it beside the chat and installs it, each once the user agrees. */
export function* writeApp(): Script {
  const text = `I write it to \`${APP}\`, show it to you and install it. You are asked at each step.\n\n`;
  yield { ...makeFolder(APP), text };
  for (const [name, file] of Object.entries(APP_FILES)) {
    const content = readFileSync(new URL(`./applications/${file}`, import.meta.url), 'utf8');
    const { state, entry } = (yield write(`${APP}/${name}`, content)).json;
    if (state === 'conflict') yield write(`${APP}/${name}`, content, entry.revision); // left by an earlier try
  }
  // Read after the last write, so that the preview and the load both name the folder with all its
  // files in place.
  const source = { path: APP, expectedRevision: yield* revisionOf(APP) };
  yield { name: 'apps_open_preview', args: { ...source, view: 'main' } };
  yield { name: 'apps_load', args: source };
  return '**Applications** is installed. Open it from the sidebar. Every morning it can look for employers who owe you an answer: turn that on in **Schedules**.';
}
