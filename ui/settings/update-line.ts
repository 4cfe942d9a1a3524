/*
 * Turns an update status into the one line shown under the update buttons.
 */
import type { UpdateStatus } from '../../src/shared/interface/update-status.ts';

/** What to say of an update; nothing before there is anything to say. */
export function updateLine(status: UpdateStatus): string | null {
  // There is no default. With strict null checks, a state added to UpdateStatus without a case
  // here fails to compile, instead of showing an empty line.
  switch (status.state) {
    case 'idle':
      return null;
    case 'checking':
      return 'Checking for updates…';
    case 'available':
      return `Update ${status.version} available — downloading…`;
    // The percentage is printed as it comes, without rounding: 40 gives "Downloading update… 40%".
    case 'downloading':
      return `Downloading update… ${status.percent}%`;
    case 'downloaded':
      return `Update ${status.version} ready to install.`;
    case 'not-available':
      return "You're on the latest version.";
    case 'error':
      return `Update check failed: ${status.message}`;
    case 'disabled':
      return `Updates are disabled (${status.reason}).`;
  }
}
