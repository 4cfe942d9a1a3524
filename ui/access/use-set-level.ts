import { useState } from 'react';
import { failureText } from '../bridge/failure-text.ts';
import { type AccessEdit, setAccessLevel } from './access-state-store.ts';

/** For one page: the control that was used shows its new level with the next snapshot. */
export function useSetLevel(): { setLevel(edit: AccessEdit): void; error: string | null } {
  const [error, setError] = useState<string | null>(null);
  const setLevel = (edit: AccessEdit) => {
    setAccessLevel(edit).then(
      () => setError(null),
      (failure) => setError(failureText(failure, 'Access was not changed. Try again.')),
    );
  };
  return { setLevel, error };
}
