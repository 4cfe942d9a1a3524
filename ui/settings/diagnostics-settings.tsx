/*
 * Gives the user two ways to the local logs: opening their folder, or saving an export as a text
 * file. Failures of either go to the log and are not shown on the page.
 */
import { errorMessage } from '../../src/shared/error-message.ts';
import { UiLogger } from '../app/ui-logger.ts';
import { callPlatform } from '../bridge/calls.ts';
import { Button } from '../kit/index.ts';

const log = UiLogger('settings');

export function DiagnosticsSettings() {
  return (
    <div className="buttons">
      <Button size="sm" onClick={revealLogs}>
        Open logs folder
      </Button>
      <Button size="sm" onClick={exportDiagnostics}>
        Export diagnostics
      </Button>
    </div>
  );
}

async function revealLogs(): Promise<void> {
  try {
    await callPlatform('diagnostics.revealLogs', {});
  } catch (error) {
    log.error('reveal logs failed:', errorMessage(error));
  }
}

/**
 * The platform returns the export as text, and the page itself makes a file of it. The log line
 * after it tells that the download was started, not that the file was written.
 */
async function exportDiagnostics(): Promise<void> {
  try {
    const { text } = await callPlatform('diagnostics.export', {});
    download('zivra-diagnostics.log', new Blob([text], { type: 'text/plain' }));
    log.info('diagnostics exported');
  } catch (error) {
    log.error('export diagnostics failed:', errorMessage(error));
  }
}

function download(name: string, content: Blob): void {
  const href = URL.createObjectURL(content);
  // The link is never put into the document; clicking it is enough to start a download under the
  // given name.
  Object.assign(document.createElement('a'), { href, download: name }).click();
  // Without the revoke, the blob would stay in memory as long as the page lives.
  setTimeout(() => URL.revokeObjectURL(href), 60_000); // the engine reads it only after the click
}
