/*
 * Lays out the settings page as a column of titled sections, each wrapping one component that
 * reads and changes its own settings. The page passes them no data; it only chooses their order,
 * width, icon and description. The one state it reads is whether a remote status is known, which
 * decides the sentence under the heading.
 */
import '../styles/management.css';
import './settings.css';
import { Activity, Bot, HardDrive, Info, SunMoon, User } from 'lucide-react';
import { useEffect } from 'react';
import { useStore } from 'zustand';
import { MotionPage } from '../kit/index.ts';
import { RemoteStatusStore, startRemoteStatus } from '../remote/remote-status.ts';
import { AboutSettings } from './about-settings.tsx';
import { AccountSettingsRow } from './account-settings-row.tsx';
import { AgentSettingsBlock } from './agent-settings-block.tsx';
import { DataSettings } from './data-settings.tsx';
import { DiagnosticsSettings } from './diagnostics-settings.tsx';
import { SettingsSection } from './settings-section.tsx';
import { ThemeSelector } from './theme-selector.tsx';

export function SettingsPage() {
  // Selects a boolean and not the status itself, so the page is not drawn again each time the
  // status changes, only when it appears or goes.
  const hasRemoteStatus = useStore(RemoteStatusStore, (it) => it.status !== null);
  // Started when the page mounts. The function is handed over directly, so whatever it returns is
  // what React takes as the cleanup on leaving.
  useEffect(startRemoteStatus, []);
  // Sections marked wide take a whole row. Appearance and Data are not, so they get the half class
  // and stand next to each other in the order; a wide section put between them would part the
  // pair.
  return (
    <div>
      <header className="view-head">
        <h1>Settings</h1>
        <p>
          {hasRemoteStatus
            ? 'Work runs on this machine. An iPhone you pair can see only the live information you allow.'
            : 'Everything runs on this machine. Nothing here is synced.'}
        </p>
      </header>
      <MotionPage className="settings">
        <SettingsSection
          id="account"
          title="Account"
          description="Your Zivra account on this computer."
          icon={<User />}
          wide
        >
          <AccountSettingsRow />
        </SettingsSection>
        <SettingsSection
          id="agent"
          title="Agent"
          description="What Zivra does while it works for you."
          icon={<Bot />}
          wide
        >
          <AgentSettingsBlock />
        </SettingsSection>
        <SettingsSection
          id="appearance"
          title="Appearance"
          description="Theme follows this setting everywhere in the app."
          icon={<SunMoon />}
        >
          <ThemeSelector />
        </SettingsSection>
        <SettingsSection
          id="data"
          title="Data"
          description="Your local data is stored in this folder."
          icon={<HardDrive />}
        >
          <DataSettings />
        </SettingsSection>
        <SettingsSection
          id="diagnostics"
          title="Diagnostics"
          description="Local logs for troubleshooting. PII-safe — counts and shapes only, never your data."
          icon={<Activity />}
          wide
        >
          <DiagnosticsSettings />
        </SettingsSection>
        <SettingsSection
          id="about"
          title="About"
          description="Version and updates for this installation."
          icon={<Info />}
          wide
        >
          <AboutSettings />
        </SettingsSection>
      </MotionPage>
    </div>
  );
}
