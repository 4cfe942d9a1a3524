import { type AppDefinition, appDefinitionSchema, type CapEntries, capContracts } from '../../../shared/sdk/index.ts';

/** All that an author needs to write a first app: the rules, the contracts and an app that works. */
export function describeApps(): CapEntries['apps.describe']['result'] {
  return {
    manifestSchemaJson: JSON.stringify(appDefinitionSchema),
    sdkContractsJson: JSON.stringify(capContracts),
    instructions: INSTRUCTIONS,
    starter: [
      { key: 'manifest.json', content: JSON.stringify(STARTER_MANIFEST, null, 2) },
      { key: 'view.js', content: STARTER_VIEW },
    ],
  };
}

const INSTRUCTIONS = `\
Write a format version 2 manifest.json and plain ES modules into one directory of the virtual disk, normally /apps/<id>.
Views use no package-manager packages, no build step, no server-runtime interfaces and no outside network.
A view exports mount(root, client) and returns a cleanup function. The default export of a script is an asynchronous function of input and context.
Call capability reads and mutations with client.cap.call and subscribe with client.cap.watch. A script uses the cap that its context gives it.
Declare in the manifest's actions every action that the app requests.
After all writes, read the revision of the directory with fs.stat. It changes with every write below the directory.
apps.preview creates a source review in the desktop Apps screen. There the owner can run a view-only preview, in which the app's capability actions are disabled.
In the chat, apps_open_preview opens that source in the current chat workspace; snapshot, screenshot, click and press_key then act on the selected preview. apps_open_preview is a chat tool, not a capability entry.
apps.load installs exactly the reviewed source revision once fs.loadApp is approved for the mount. The owner can also load the app from the review.
A loaded app gets Access settings and collections of its own. Later writes to the source do not change the installed package.
To replace an installed app, call apps.preview, then apps.update with appId, path, expectedRevision and, as expectedInstalledRevision, the installedRevision of the review. The manifest's id must equal appId. An older version is allowed. The app keeps its records and Access settings; its schedules are paused.
Never put credentials or personal profile values into source.
`;

const STARTER_MANIFEST: AppDefinition = {
  formatVersion: 2,
  id: 'hello-app',
  name: 'Hello App',
  actions: [],
  profiles: [],
  collections: [],
  views: [{ name: 'main', entry: 'view.js' }],
  scripts: [],
};

const STARTER_VIEW = `\
export function mount(root, client) {
  let count = 0;
  const button = document.createElement('button');
  button.textContent = 'Count: 0';
  const countUp = () => {
    count += 1;
    button.textContent = 'Count: ' + count;
  };
  button.addEventListener('click', countUp);
  root.append(button);
  return () => {
    button.removeEventListener('click', countUp);
    root.replaceChildren();
  };
}
`;
