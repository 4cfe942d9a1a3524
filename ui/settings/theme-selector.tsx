/*
 * Draws one button with a small picture for each theme, marks the current one and saves a click as
 * the new setting. The choice lives in the settings store alone, so the marker follows the store
 * and not the click.
 */
import { Check } from 'lucide-react';
import { useStore } from 'zustand';
import type { Theme } from '../../src/shared/interface/ui-commands.ts';
import { changeSettings, SettingsStore } from '../app/settings-store.ts';
import { classNames, SelectionIndicator } from '../kit/index.ts';
import { THEME_OPTIONS } from './theme-options.ts';

export function ThemeSelector() {
  const theme = useStore(SettingsStore, (it) => it.theme);
  return (
    <div className="themes">
      {THEME_OPTIONS.map(({ value, label }) => {
        // Decides the pressed state, the marker and the check together, so they cannot disagree.
        // The marker is rendered for the selected theme only, under one fixed id.
        const isSelected = value === theme;
        return (
          <button
            type="button"
            key={value}
            className="theme"
            aria-pressed={isSelected}
            onClick={() => changeSettings({ theme: value }).catch(() => {})} // logged, and the theme stays
          >
            <span className="theme-frame">
              <ThemeThumbnail theme={value} />
              {isSelected && <SelectionIndicator id="theme" className="theme-marker" />}
            </span>
            <span className="theme-label">
              {label}
              {isSelected && <Check />}
            </span>
          </button>
        );
      })}
    </div>
  );
}

function ThemeThumbnail({ theme }: { theme: Theme }) {
  // The system theme is pictured as a light page and a dark one side by side; "dark" gives just
  // ["dark"]. The scheme is also the class that colours the page.
  const schemes = theme === 'system' ? ['light', 'dark'] : [theme];
  return (
    <span className="theme-picture">
      {schemes.map((scheme) => (
        <span key={scheme} className={classNames('theme-page', scheme)}>
          <i />
          <i />
          <i />
        </span>
      ))}
    </span>
  );
}
