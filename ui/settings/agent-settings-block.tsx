/*
 * Offers the one setting for how the computer behaves during work.
 */
import { useStore } from 'zustand';
import { changeSettings, SettingsStore } from '../app/settings-store.ts';
import { Switch } from '../kit/index.ts';

export function AgentSettingsBlock() {
  return (
    <>
      <h3 className="list-label">While Zivra works</h3>
      <KeepAwakeToggle />
    </>
  );
}

function KeepAwakeToggle() {
  // Read from the store, with no copy in the component. The switch therefore moves only once the
  // store has changed, and a failed change needs nothing to be put back.
  const keepAwake = useStore(SettingsStore, (it) => it.keepAwake);
  return (
    <Switch
      label="Keep this computer awake while Zivra works"
      description="While Zivra works, this computer does not sleep. The screen can still turn off, and closing a laptop lid still puts it to sleep."
      checked={keepAwake}
      onChange={() => changeSettings({ keepAwake: !keepAwake }).catch(() => {})} // logged, and the switch stays
    />
  );
}
