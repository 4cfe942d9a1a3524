/*
 * Refuses quit requests until the shutdown work has settled, then has the shell quit again and
 * lets that request through.
 */
import type { Logger } from '../../platform/logging/index.ts';
import { errorMessage } from '../../shared/error-message.ts';
import type { ShellApp } from '../../shell/types.ts';

/** Holds every quit request until the shutdown, which runs once, has ended or failed. */
export function guardQuit(shell: Pick<ShellApp, 'on' | 'quit'>, shutdown: () => Promise<void>, log: Logger): void {
  let started = false;
  let complete = false;
  const completeAndQuit = () => {
    // Set before `quit`, or a request which that call raises would be refused as well.
    complete = true;
    shell.quit();
  };

  shell.on('quit', (request) => {
    if (complete) return;
    request.refuse();
    if (started) return;
    started = true;
    log.info('shutting down');
    withGuaranteedShutdown(shutdown, completeAndQuit).catch((error) => {
      log.error('Shutdown failed:', errorMessage(error));
    });
  });
}

export async function withGuaranteedShutdown(work: () => Promise<void>, completeAndQuit: () => void): Promise<void> {
  try {
    await work();
  } finally {
    // A rejected `work` still reaches the caller after this.
    completeAndQuit();
  }
}
