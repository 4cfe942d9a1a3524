import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import type { AppSummary } from '../../src/shared/platform-contracts/apps.ts';
import { readTargets, type TargetApp } from '../schedules/schedule-draft.ts';
import { AppsStore, withCleanName } from '../shell/apps-store.ts';
import { scheduleCalls } from './use-app-schedules.ts';

/** An app with its scripts, which the user knows as functions. */
export type ScriptTarget = TargetApp;

interface ScriptTargets {
  /** Of all apps. Null until they have been read; the last ones stay while they are read anew. */
  targets: ScriptTarget[] | null;
  failure: unknown;
}

/** Reads what every app can run, again whenever an app changes. */
export function useScriptTargets(): ScriptTargets {
  const apps = useStore(AppsStore, (it) => (it.hasLoaded ? it.apps : null));
  const [latest, setLatest] = useState<ScriptTargets>({ targets: null, failure: null });
  useEffect(() => {
    if (!apps) return;
    let isCurrent = true;
    readOnce(apps).then(
      (targets) => isCurrent && setLatest({ targets, failure: null }),
      (failure) => isCurrent && setLatest(({ targets }) => ({ targets, failure })),
    );
    return () => {
      isCurrent = false;
    };
  }, [apps]);
  return latest;
}

export function countScripts(targets: ScriptTarget[]): number {
  return targets.reduce((total, { scripts }) => total + scripts.length, 0);
}

let lastRead: { apps: AppSummary[]; targets: Promise<ScriptTarget[]> } | null = null;

/** A page and its header ask at the same time. */
function readOnce(apps: AppSummary[]): Promise<ScriptTarget[]> {
  if (lastRead?.apps === apps) return lastRead.targets;
  const read = { apps, targets: readTargets(scheduleCalls).then((targets) => targets.map(withCleanName)) };
  lastRead = read;
  read.targets.catch(() => {
    if (lastRead === read) lastRead = null; // the next screen tries again
  });
  return read.targets;
}
