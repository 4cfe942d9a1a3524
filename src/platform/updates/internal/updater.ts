import { errorMessage } from '../../../shared/error-message.ts';
import type { UpdateStatus } from '../../../shared/interface/update-status.ts';
import type { Logger } from '../../logging/index.ts';
import type { StatusCell } from './status.ts';

/** What replaces the installed program. It finds, verifies and stages a release by itself. */
export interface AutoUpdater {
  logger: Pick<Logger, 'info' | 'warn' | 'error' | 'debug'>;
  autoDownload: boolean;
  autoInstallOnAppQuit: boolean;
  on(event: 'checking' | 'notAvailable', listener: () => void): void;
  on(event: 'available' | 'downloaded', listener: (release: { version: string }) => void): void;
  on(event: 'progress', listener: (progress: { percent: number }) => void): void;
  on(event: 'error', listener: (error: unknown) => void): void;
  checkForUpdates(): Promise<unknown>;
  quitAndInstall(options: { silent: boolean; relaunch: boolean }): void;
}

/** Loads the updater on first need and turns its events into statuses. */
export class Updater {
  readonly #load: () => Promise<AutoUpdater>;
  readonly #status: StatusCell;
  readonly #log: Logger;
  #ready: Promise<AutoUpdater> | undefined;
  #stagedVersion: string | undefined;

  constructor(load: () => Promise<AutoUpdater>, status: StatusCell, log: Logger) {
    this.#load = load;
    this.#status = status;
    this.#log = log;
  }

  async checkInBackground(): Promise<void> {
    try {
      await this.#requestCheck();
    } catch (error) {
      this.#log.warn('initial update check failed:', errorMessage(error));
    }
  }

  async check(): Promise<UpdateStatus> {
    try {
      await this.#requestCheck();
      return { state: 'checking' };
    } catch (error) {
      this.#log.warn('manual update check failed:', errorMessage(error));
      return { state: 'error', message: errorMessage(error) };
    }
  }

  async install(): Promise<UpdateStatus> {
    const version = this.#stagedVersion;
    if (version === undefined) {
      this.#log.warn('quit-and-install requested with no downloaded update');
      return { state: 'error', message: 'No update has been downloaded yet' };
    }
    const updater = await this.#loaded();
    // After the reply: the program is about to end.
    setImmediate(() => {
      try {
        updater.quitAndInstall({ silent: false, relaunch: true });
      } catch (error) {
        this.#log.error('quitAndInstall failed:', errorMessage(error));
        this.#status.emit({ state: 'error', message: errorMessage(error) });
      }
    });
    return { state: 'downloaded', version };
  }

  async #requestCheck(): Promise<void> {
    const updater = await this.#loaded();
    await updater.checkForUpdates();
  }

  /** Shared by all who ask. A failed load is forgotten, so that the next check tries again. */
  #loaded(): Promise<AutoUpdater> {
    this.#ready ??= this.#setUp().catch((error) => {
      this.#ready = undefined;
      throw error;
    });
    return this.#ready;
  }

  async #setUp(): Promise<AutoUpdater> {
    const updater = await this.#load();
    updater.logger = this.#log;
    updater.autoDownload = true;
    updater.autoInstallOnAppQuit = true;
    updater.on('checking', () => this.#status.emit({ state: 'checking' }));
    updater.on('available', ({ version }) => this.#status.emit({ state: 'available', version }));
    updater.on('notAvailable', () => this.#status.emit({ state: 'not-available' }));
    updater.on('progress', ({ percent }) => this.#status.emit({ state: 'downloading', percent: Math.round(percent) }));
    updater.on('downloaded', ({ version }) => {
      this.#stagedVersion = version;
      this.#status.emit({ state: 'downloaded', version });
    });
    updater.on('error', (error) => {
      this.#log.error('updater error:', errorMessage(error));
      this.#status.emit({ state: 'error', message: errorMessage(error) });
    });
    this.#log.info('auto-update enabled');
    return updater;
  }
}
