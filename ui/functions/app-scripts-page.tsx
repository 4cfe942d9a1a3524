/*
 * Joins the apps header, whose search text it holds, to the list of functions, with any error of
 * the apps store between them. The app parameter of the address picks the app whose first function
 * is chosen at the start.
 */
import { useState } from 'react';
import { useSearchParams } from 'react-router';
import { useStore } from 'zustand';
import { AppsHeader } from '../apps/apps-header.tsx';
import { Failure } from '../kit/index.ts';
import { AppsStore } from '../shell/apps-store.ts';
import { FunctionsLayout } from './functions-layout.tsx';

/** The functions of all apps. */
export function AppScriptsPage() {
  const [query, setQuery] = useState('');
  const [address] = useSearchParams();
  const error = useStore(AppsStore, (it) => it.error);
  return (
    <div>
      <AppsHeader section="functions" query={query} onQuery={setQuery} />
      {error && <Failure>{error}</Failure>}
      <FunctionsLayout query={query} appId={address.get('app') ?? undefined} />
    </div>
  );
}
