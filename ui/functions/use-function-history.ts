import { useCallback, useEffect, useRef, useState } from 'react';
import type { ScriptRunSummary } from '../../src/shared/sdk/index.ts';
import { callPlatform } from '../bridge/calls.ts';
import { type RunPage, withNewestPage, withOlderPage } from './script-runs.ts';

const PAGE = 20;

/**
 * The runs of one function, as far back as the user asks. Only the newest page is read again, whenever the last run is
 * another or has another state.
 */
export function useFunctionHistory(
  appId: string,
  script: string,
  lastRun: ScriptRunSummary | undefined,
  onFailure: (failure: unknown) => void,
) {
  const [history, setHistory] = useState<RunPage>();
  const [isReading, setIsReading] = useState(false);
  const latest = useRef(0);

  const read = useCallback(
    async (cursor?: string) => {
      const call = ++latest.current; // a page belongs to the list for which it was asked
      setIsReading(true);
      try {
        const page = await callPlatform('scriptRuns.newest', { appId, script, limit: PAGE, ...(cursor && { cursor }) });
        if (call !== latest.current) return;
        setHistory((known) => (cursor && known ? withOlderPage(known, page) : withNewestPage(known, page)));
      } catch (failure) {
        if (call === latest.current) onFailure(failure);
      }
      if (call === latest.current) setIsReading(false);
    },
    [appId, script, onFailure],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: the last run says when to read
  useEffect(() => {
    read();
    return () => {
      latest.current++;
    };
  }, [read, lastRun?.runId, lastRun?.state]);

  const cursor = history?.nextCursor;
  return { runs: history?.runs, isReading, refresh: () => read(), readOlder: cursor ? () => read(cursor) : null };
}
