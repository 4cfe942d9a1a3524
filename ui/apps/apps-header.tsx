/*
 * Draws the shared top of the apps screens: section links with counts, a search field and the ZIP
 * import. The search text belongs to the page, while the import state lives here in `useImport`.
 * Choosing a package yields a preview, which opens the install dialog; closing the dialog drops
 * that preview. The dialog counts as an update only if an app with the same id is listed under
 * another revision.
 */
import { PackagePlus, Search } from 'lucide-react';
import { useState } from 'react';
import { Link } from 'react-router';
import { useStore } from 'zustand';
import type { InstallPreview } from '../../src/shared/platform-contracts/apps.ts';
import { callPlatform } from '../bridge/calls.ts';
import { failureText } from '../bridge/failure-text.ts';
import { Button, Failure, inputClass } from '../kit/index.ts';
import { AppsStore } from '../shell/apps-store.ts';
import { isHiddenApp } from '../shell/hidden-apps.ts';
import '../styles/management.css';
import { AppInstallDialog } from './app-install-dialog.tsx';
import { countScripts, useScriptTargets } from './script-targets.ts';

/**
 * Key order is the order of the links, and `Section` is derived from the keys, so a new section
 * needs only an entry here.
 */
const SECTIONS = {
  apps: { label: 'Apps', path: '/apps', search: 'Search apps' },
  functions: { label: 'Functions', path: '/apps/scripts', search: 'Search functions' },
  marketplace: { label: 'Marketplace', path: '/apps/marketplace', search: 'Search the Marketplace' },
};
type Section = keyof typeof SECTIONS;

/** Stands over the apps, their functions and the Marketplace. */
export function AppsHeader({
  section,
  query,
  onQuery,
}: {
  section: Section;
  query: string;
  /**
   * Without this the search field is read-only and just shows `query`.
   */
  onQuery?(query: string): void;
}) {
  const { apps, hasLoaded } = useStore(AppsStore);
  const { targets, failure } = useScriptTargets();
  // Null and missing counts both render as nothing, so a link shows no number rather than a wrong
  // 0. `targets` keeps its last value after a failed read, which is why `failure` is checked as
  // well.
  const counts: Partial<Record<Section, number | null>> = {
    apps: hasLoaded ? apps.filter(({ id }) => !isHiddenApp(id)).length : null,
    functions: targets && !failure ? countScripts(targets) : null,
  };
  const { search } = SECTIONS[section];
  const { preview, isImporting, error, choosePackage, closePreview } = useImport();
  return (
    <>
      <header className="view-head apps-head">
        <h1>Apps</h1>
        <nav className="sub-nav" aria-label="Apps sections">
          {(Object.keys(SECTIONS) as Section[]).map((it) => (
            <Link key={it} to={SECTIONS[it].path} aria-current={it === section ? 'page' : undefined}>
              {SECTIONS[it].label} <span>{counts[it]}</span>
            </Link>
          ))}
        </nav>
        <div className="field-with-icon">
          <Search />
          <input
            className={inputClass}
            aria-label={search}
            placeholder={search}
            value={query}
            readOnly={!onQuery}
            onChange={({ target }) => onQuery?.(target.value)}
          />
        </div>
        <Button icon={<PackagePlus />} aria-disabled={isImporting} onClick={choosePackage}>
          Import ZIP
        </Button>
      </header>
      {error && <Failure className="failure-above">{error}</Failure>}
      {preview && (
        <AppInstallDialog
          key={preview.token}
          preview={preview}
          updating={apps.some(({ id, revision }) => id === preview.id && revision !== preview.revision)}
          onClose={closePreview}
          onReviewAgain={() => {
            // Takes the old preview away first, so the dialog is gone while the user chooses
            // again. The new preview brings its own token as key, and the dialog then starts with
            // fresh state.
            closePreview();
            choosePackage();
          }}
        />
      )}
    </>
  );
}

/** Lets the user choose a package, and keeps it until it is installed or put aside. */
function useImport() {
  const [preview, setPreview] = useState<InstallPreview | null>(null);
  const [isImporting, setImporting] = useState(false);
  const [error, setError] = useState('');
  // Works through `callPlatform`, which settles with a preview or throws. A throw becomes the
  // message above the page and leaves `preview` as it was.
  async function choosePackage() {
    setImporting(true);
    setError('');
    try {
      setPreview((await callPlatform('app.preview', {})).preview);
    } catch (failure) {
      setError(failureText(failure, 'The ZIP could not be read.'));
    }
    // Reached after success and failure alike, because the catch swallows the error; otherwise the
    // button would stay disabled after a bad ZIP.
    setImporting(false);
  }
  return { preview, isImporting, error, choosePackage, closePreview: () => setPreview(null) };
}
