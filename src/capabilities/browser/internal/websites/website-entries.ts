import { type Entry, entryFactory } from '../../../../platform/registry/index.ts';
import { browserContracts } from '../../../../shared/sdk/index.ts';
import { BROWSER_CONNECTION } from '../../connector.ts';
import type { WebsiteBrowser } from './website-service.ts';

const entry = entryFactory(browserContracts, { owner: 'browser', sandbox: ['app-view', 'app-script'] });
const connection = () => BROWSER_CONNECTION.id;

export function websiteBrowserEntries(websites: WebsiteBrowser): Entry[] {
  return [
    entry('browser.inspect', {
      access: { action: 'browser.read', connection },
      read: (args, caller) => websites.inspect(args, caller),
    }),
    entry('browser.extract', {
      access: { action: 'browser.read', connection },
      read: (args, caller) => websites.extract(args, caller),
    }),
    entry('browser.workflow', {
      access: { action: 'browser.interact', also: ['browser.read'], connection }, // its last step is an extract
      run: (args, caller) => websites.workflow(args, caller),
    }),
  ];
}
