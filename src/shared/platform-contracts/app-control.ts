import Type, { type Static } from 'typebox';
import type { Theme } from '../interface/ui-commands.ts';
import { mutate, subscribe } from '../sdk/contract.ts';
import { closed, text } from '../sdk/schemas.ts';
import { describedObject } from './schemas.ts';

/** What the main process asks of the user interface, by command name. */
export interface UiCommands {
  read_screen: {
    args: Record<string, never>;
    result: { path: string; app: string | null; workspaceKey: string | null };
  };
  set_workspace_open: { args: { key: string; open: boolean }; result: Done };
  /** The key is the workspace of the run that asks, so that the chat screen opens that chat. */
  go_to_app: { args: { app: string; key: string }; result: Done };
  open_item: { args: { app: string; view: string }; result: Done };
  set_app_nav: { args: { visible: boolean }; result: Done };
  set_sidebar: { args: { expanded: boolean }; result: Done };
  set_setting: { args: { key: 'theme'; value: Theme } | { key: 'keep_awake'; value: boolean }; result: Done };
}

type Done = { ok: true };

export type UiCommand = {
  [Command in keyof UiCommands]: { id: string; command: Command; args: UiCommands[Command]['args'] };
}[keyof UiCommands];

export const UiAnswer = closed({
  id: text(1, 64), // of the command
  ok: Type.Boolean(),
  result: Type.Optional(Type.Unknown()),
  error: Type.Optional(text(0, 2_000)),
});
export type UiAnswer = Static<typeof UiAnswer>;

export const uiContracts = {
  'ui.commands': subscribe(closed({}), describedObject<{ kind: 'none' } | { command: UiCommand }>()),
  'ui.answer': mutate(UiAnswer, closed({})),
};
