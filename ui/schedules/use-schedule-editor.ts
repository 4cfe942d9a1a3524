/*
 * Loads a schedule and the apps it can belong to, lays the user's changes over the loaded draft,
 * and saves the result as an update or as a new schedule. The loaded content is never altered: a
 * change makes a new draft tied to the content it began from. The chosen app decides which models
 * are asked for, and those connections decide whether the target is complete.
 */
import { useRef, useState } from 'react';
import type { ScheduleView } from '../../src/shared/sdk/contracts/schedules.ts';
import type { ScheduleCalls } from './run-outcomes.ts';
import { type EditorContent, isTargetComplete, loadEditor, type ScheduleDraft } from './schedule-draft.ts';
import { scheduleErrorText } from './schedule-texts.ts';
import { useLoaded } from './use-loaded.ts';

/** What the editor of one schedule shows, or of a new one, and its way to main. */
export function useScheduleEditor(
  calls: ScheduleCalls,
  scheduleId: string | null,
  onSaved: (schedule: ScheduleView) => void,
) {
  const loaded = useLoaded('editor', () => loadEditor(calls, scheduleId));
  const content = loaded.value;
  /** What the user made of the content; loading it anew takes that back. */
  const [edited, setEdited] = useState<{ content: EditorContent; draft: ScheduleDraft } | null>(null);
  // Compared by identity: edits count only for the very content object they were made on. When a
  // reload brings another object, the draft falls back to what was loaded, without an effect to
  // clear the edits.
  const draft = edited?.content === content ? edited?.draft : content?.draft;
  const change = (changes: Partial<ScheduleDraft>) => {
    if (content && draft) setEdited({ content, draft: { ...draft, ...changes } });
  };

  const app = content?.apps.find(({ id }) => id === draft?.appId);
  // Only a harness target needs models. For others the key below is null, and with a chosen app it
  // is the app's id, so another app means another load.
  const modelsApp = draft?.target.kind === 'harness' ? draft.appId : '';
  const models = useLoaded(modelsApp || null, () => calls.call('scheduleAdmin.models', { appId: modelsApp }));
  // While models load or after they failed the list is empty, so the target is judged without
  // connections left from before.
  const connections = (!models.isLoading && !models.hasFailed && models.value?.connections) || [];
  const isComplete = draft !== undefined && app !== undefined && isTargetComplete(draft.target, app, connections);

  const [isSaving, setIsSaving] = useState(false);
  const [saveError, setSaveError] = useState<string | null>(null);
  /** After a lost answer the same content asks for the same schedule. */
  const created = useRef({ content: '', requestKey: '' });

  async function saveSchedule() {
    if (!content || !draft || !app || isSaving) return;
    setIsSaving(true);
    setSaveError(null);
    try {
      // The revision of the app as loaded here replaces the one in the draft, so the saved
      // schedule refers to the definition the editor showed.
      onSaved(await save(content.schedule, { ...draft, definitionRevision: app.revision }));
    } catch (failure) {
      setSaveError(scheduleErrorText(failure));
      // Only a failure lowers the flag. After a success it stays up, so the same editor cannot
      // save a second time.
      setIsSaving(false);
    }
  }

  // The app is taken out of the changes, so an update never sends it; only a new schedule names
  // its app.
  function save(schedule: ScheduleView | null, { appId, definitionRevision, ...changes }: ScheduleDraft) {
    if (schedule) {
      const { id, version: expectedVersion } = schedule;
      return calls.call('scheduleAdmin.update', { id, expectedVersion, definitionRevision, changes });
    }
    const payload = { appId, definitionRevision, ...changes };
    const text = JSON.stringify(payload);
    // The text of the payload decides about the key. Saving again unchanged after a failure sends
    // the same key, while a changed draft gives another text and with it a new key.
    if (text !== created.current.content) created.current = { content: text, requestKey: crypto.randomUUID() };
    return calls.call('scheduleAdmin.create', { ...payload, requestKey: created.current.requestKey });
  }

  // Saving needs more than a complete draft: the app must be ready, the models settled and the
  // schedule not removed. The loose comparison with null also lets a new schedule pass, which has
  // no removedAt at all.
  return {
    content,
    draft,
    change,
    app,
    connections,
    isLoading: loaded.isLoading,
    areModelsLoading: models.isLoading,
    haveModelsFailed: models.hasFailed,
    isComplete,
    canSave: isComplete && app?.state === 'ready' && !models.isLoading && content?.schedule?.removedAt == null,
    isSaving,
    saveSchedule,
    error: loaded.hasFailed ? 'The editor could not load. Select Reload.' : saveError,
    reload() {
      setSaveError(null);
      loaded.loadAgain();
      models.loadAgain();
    },
  };
}
