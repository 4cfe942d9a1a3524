import Type, { type TObject } from 'typebox';
import { untilAborted } from '../../../platform/network/index.ts';
import { callRequestKey, type ModelTool } from '../../../platform/tool-base/index.ts';
import { CHANGEABLE_SETTINGS, CHAT_APPS, checkUiSetting, THEMES } from '../../../shared/interface/ui-commands.ts';
import type { UiCommands } from '../../../shared/platform-contracts/app-control.ts';
import { isWebUrlAllowed } from '../../../shared/web/web-url.ts';
import { AppControlTool } from './app-control-tool.ts';

const NoParameters = Type.Object({});
const OneTab = Type.Object({ resourceId: Type.String({ description: 'The id of the tab, from read_screen.' }) });
const AppId = Type.String({ pattern: '^[a-z][a-z0-9-]{0,63}$', description: 'The id of an installed app.' });

const LOADED_ANEW = 'loaded anew: what was typed there is gone';

export const APP_CONTROL_TOOLS: readonly ModelTool[] = [
  new AppControlTool({
    name: 'read_screen',
    label: "Reads the path of the desktop screen and the tabs of this chat's workspace.",
    parameters: NoParameters,
    async act(_params, { ui, workspace, workspaceKey }, signal) {
      const { path, app } = await ui.run('read_screen', {}, signal);
      const { panel, resources } = workspace.snapshot(workspaceKey);
      const tabs = resources.map(({ id, kind, title, url }) => {
        return { id, kind, title, url, selected: id === panel.selectedResourceId };
      });
      return { path, app, tabs };
    },
  }),
  new AppControlTool({
    name: 'set_workspace_open',
    label: "Shows or hides this chat's workspace pane.",
    parameters: Type.Object({ open: Type.Boolean() }),
    act: ({ open }, { ui, workspaceKey }, signal) => ui.run('set_workspace_open', { key: workspaceKey, open }, signal),
  }),
  new AppControlTool({
    name: 'switch_tab',
    label: "Shows one tab of this chat's workspace.",
    parameters: OneTab,
    act({ resourceId }, { workspace, workspaceKey }) {
      workspace.select({ key: workspaceKey, resourceId });
      return { ok: true };
    },
  }),
  new AppControlTool({
    name: 'close_tab',
    label: "Closes one tab of this chat's workspace for good.",
    parameters: OneTab,
    act({ resourceId }, { workspace, workspaceKey }) {
      workspace.closeResource(workspaceKey, resourceId);
      return { ok: true };
    },
  }),
  new AppControlTool({
    name: 'read_resource',
    label: "Reads one tab of this chat's workspace: its kind, title, address and the fields of a record.",
    parameters: OneTab,
    act({ resourceId }, { workspace, workspaceKey }) {
      const resource = workspace.resource(workspaceKey, resourceId);
      if (!resource) throw new Error(`No tab '${resourceId}' in this workspace`);
      const { id, kind, title, url, detail } = resource;
      return { id, kind, title, url, fields: detail ? recordFields(id, detail) : null };
    },
  }),
  new AppControlTool({
    name: 'go_to_app',
    label: `Shows one installed app by its id, or the Chat screen with this chat for "${CHAT_APPS[0]}".`,
    parameters: Type.Object({ app: AppId }),
    act: ({ app }, { ui, workspaceKey }, signal) => ui.run('go_to_app', { app, key: workspaceKey }, signal),
  }),
  uiTool(
    'open_item',
    'Shows one view of an installed app.',
    Type.Object({
      app: AppId,
      view: Type.String({ pattern: '^[A-Za-z0-9_-]{1,128}$', description: 'The name of the view.' }),
    }),
  ),
  uiTool('set_app_nav', 'Shows or hides the app navigation.', Type.Object({ visible: Type.Boolean() })),
  uiTool('set_sidebar', 'Expands or collapses the sidebar.', Type.Object({ expanded: Type.Boolean() })),
  new AppControlTool({
    name: 'read_settings',
    label: 'Reads the theme and the keep-awake setting.',
    parameters: NoParameters,
    act(_params, { settings }) {
      const { theme, keepAwake } = settings.read();
      return { theme, keep_awake: keepAwake };
    },
  }),
  new AppControlTool({
    name: 'change_setting',
    label: `Changes the theme (${THEMES.join(', ')}) or keep awake (true or false).`,
    parameters: Type.Object({
      key: Type.String({ description: `One of: ${CHANGEABLE_SETTINGS.join(', ')}` }),
      value: Type.Union([Type.String(), Type.Boolean()]),
    }),
    act({ key, value }, { ui }, signal) {
      checkUiSetting(key, value);
      return ui.run('set_setting', { key, value } as UiCommands['set_setting']['args'], signal);
    },
  }),
  new AppControlTool({
    name: 'open_page',
    label:
      "Opens a web page in a new tab of this chat's workspace and shows it. A tab that was opened for this address before and still is open is shown as it is now: call open_url next to load the address anew.",
    parameters: Type.Object({
      url: Type.String({ minLength: 1, maxLength: 4_096, description: 'An http or https address.' }),
    }),
    async act({ url }, { workspace, workspaceKey, runId, allowLocalPages }, signal, toolCallId) {
      if (!isWebUrlAllowed(url, { allowLocal: allowLocalPages })) {
        throw new Error('unsupported-url: open_page opens only public http or https pages.');
      }
      const requestId = callRequestKey(runId, toolCallId); // a call that is tried again finds the tab it opened
      const input = { key: workspaceKey, url, contextResourceId: null, requestId };
      const { resources } = workspace.snapshot(workspaceKey);
      const page = await untilAborted(signal, () => workspace.openPage(input)); // a page may load for long
      const wasClosed = resources.some(({ id, live }) => id === page.id && !live); // as all are after a restart
      return { resourceId: page.id, title: page.title, url: page.url, ...(wasClosed && { state: LOADED_ANEW }) };
    },
  }),
];

/** The command takes the parameters as they are. */
function uiTool(command: 'open_item' | 'set_app_nav' | 'set_sidebar', label: string, parameters: TObject): ModelTool {
  return new AppControlTool({
    name: command,
    label,
    parameters,
    act: (params, { ui }, signal) => ui.run(command, params as UiCommands[typeof command]['args'], signal),
  });
}

function recordFields(id: string, detail: string): unknown {
  try {
    return JSON.parse(detail);
  } catch {
    throw new Error(`The record card '${id}' has no readable fields`); // its detail was too long and is cut
  }
}
