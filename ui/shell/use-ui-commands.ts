/*
 * Links the stream of agent commands to the running shell. Each command is run against the layout
 * store, the router and the settings, and its outcome goes back to the platform under the
 * command's id. A failed command is answered too, with its error text.
 */
import { useEffect } from 'react';
import { useNavigate } from 'react-router';
import { errorMessage } from '../../src/shared/error-message.ts';
import type { Theme } from '../../src/shared/interface/ui-commands.ts';
import type { UiAnswer, UiCommand } from '../../src/shared/platform-contracts/app-control.ts';
import { changeSettings } from '../app/settings-store.ts';
import { UiLogger } from '../app/ui-logger.ts';
import { callPlatform, watchPlatform } from '../bridge/calls.ts';
import { hideWorkspace, setNavHidden, setRailCollapsed, showWorkspace } from './layout-store.ts';
import { UiCommandRunner } from './ui-commands.ts';

const log = UiLogger('ui-commands');

/** Also when one side of the chat has all the room. */
const setPaneCollapsed = (key: string, collapsed: boolean) => (collapsed ? hideWorkspace(key) : showWorkspace(key));

/** Does what the agent asks of the screen, for as long as the shell is there. */
export function useUiCommands(): void {
  const navigate = useNavigate();
  useEffect(() => {
    return watchPlatform('ui.commands', {}, (event) => {
      if ('command' in event) void answer(event.command, (path) => void navigate(path));
    });
  }, [navigate]);
}

async function answer(command: UiCommand, navigate: (path: string) => void): Promise<void> {
  // Read when the command arrives, so it is the screen of that moment and the subscription need
  // not follow the path.
  const { pathname } = location;
  const shell = { pathname, navigate, setNavHidden, setRailCollapsed, setPaneCollapsed, saveSetting };
  // Both outcomes become plain values here, so a rejected command cannot skip the answer below.
  const outcome: Omit<UiAnswer, 'id'> = await UiCommandRunner(command, shell).then(
    (result) => ({ ok: true, result }),
    (error) => ({ ok: false, error: errorMessage(error) }),
  );
  try {
    await callPlatform('ui.answer', { id: command.id, ...outcome });
  } catch (error) {
    log.warn(`could not answer '${command.command}'`, error); // main gives the command up by itself
  }
}

function saveSetting(key: string, value: unknown): Promise<void> {
  // Any key but 'theme' is taken as the keep-awake setting, so the runner must have checked the
  // key before. A new setting needs its own branch here.
  return changeSettings(key === 'theme' ? { theme: value as Theme } : { keepAwake: value === true });
}
