import { useState } from 'react';
import { useNavigate } from 'react-router';
import { callPlatform } from '../bridge/calls.ts';
import { failureText } from '../bridge/failure-text.ts';

export type AppActions = ReturnType<typeof useAppActions>;

/** What the user does to an app as a whole. Its new state comes with the list of apps. */
export function useAppActions(appId: string) {
  const navigate = useNavigate();
  const [isBusy, setBusy] = useState(false);
  const [isAskingToRemove, setAskingToRemove] = useState(false);
  const [error, setError] = useState<string | null>(null);

  async function change(entry: 'app.enable' | 'app.disable' | 'app.remove') {
    const { pathname } = location;
    setBusy(true);
    setError(null);
    try {
      await callPlatform(entry, { appId });
      setAskingToRemove(false);
      const isStillHere = location.pathname === pathname; // a removal takes its time
      if (entry === 'app.remove' && isStillHere) await navigate('/apps');
    } catch (failure) {
      setError(failureText(failure, 'The app could not change.'));
    }
    setBusy(false);
  }

  return {
    isBusy,
    isAskingToRemove,
    setAskingToRemove,
    error,
    enable: () => change('app.enable'),
    disable: () => change('app.disable'),
    remove: () => change('app.remove'),
  };
}
