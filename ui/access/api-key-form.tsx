/*
 * Takes an API key for one provider and saves it through the platform. A saved key closes the form
 * with the id of the new connection, and Cancel closes it without one. A failure keeps the form
 * open with the typed key, so the user can correct it.
 */
import { type FormEvent, useState } from 'react';
import type { ProviderStatus } from '../../src/shared/platform-contracts/models.ts';
import { callPlatform } from '../bridge/calls.ts';
import { failureText } from '../bridge/failure-text.ts';
import { Button, classNames, Failure, inputClass } from '../kit/index.ts';
import { loadProvidersQuietly } from './provider-store.ts';

interface ApiKeyFormProps {
  provider: ProviderStatus;
  /** A key that was saved has made the connection. */
  onClose(connectionId?: string): void;
}

export function ApiKeyForm({ provider: { id, name }, onClose }: ApiKeyFormProps) {
  const [key, setKey] = useState('');
  const [error, setError] = useState<string | null>(null);
  const [isSaving, setIsSaving] = useState(false);
  // Trimming only tests for a blank key; the key is sent as it was typed.
  const canSave = key.trim() !== '' && !isSaving;

  async function save(event: FormEvent) {
    event.preventDefault();
    // The handler keeps the rule of the button too, so a submit during a save does not send the
    // key twice.
    if (!canSave) return;
    setIsSaving(true);
    try {
      const { connectionId } = await callPlatform('models.saveApiKey', { provider: id, key });
      onClose(connectionId);
    } catch (failure) {
      setError(failureText(failure, 'The key was not saved.'));
      // Reset only after a failure. After a success the form stays locked, as `onClose` leaves it
      // to the parent to remove it.
      setIsSaving(false);
    }
    // Runs after a failure as well, so the provider store is read again whatever the outcome. The
    // parent has already been told of a success by then.
    loadProvidersQuietly();
  }

  return (
    <form className="api-key" onSubmit={save}>
      <input
        className={classNames(inputClass, 'mono')}
        type="password"
        autoComplete="off"
        placeholder="Paste API key"
        aria-label={`${name} API key`}
        // biome-ignore lint/a11y/noAutofocus: the form was opened to paste a key
        autoFocus
        value={key}
        onChange={(event) => setKey(event.target.value)}
      />
      <Button variant="primary" size="sm" type="submit" disabled={!canSave}>
        Save
      </Button>
      <Button size="sm" onClick={() => onClose()}>
        Cancel
      </Button>
      {error && <Failure>{error}</Failure>}
    </form>
  );
}
