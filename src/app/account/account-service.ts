import { randomBytes } from 'node:crypto';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { SignInMail, SmtpSettings } from '../../../services/account/index.ts';
import { createLogger } from '../../platform/logging/index.ts';
import type { IssuerConfig } from '../../platform/zivra-account/index.ts';
import type { Shell } from '../../shell/types.ts';
import type { ServiceOrder, ServiceReport } from './account-service-process.ts';

export interface OwnAccountServiceDeps {
  shell: Pick<Shell, 'startUtility' | 'notify'>;
  file: string;
  keyHex: string | null;
  codeMinutes: number;
  /** Without it the user reads the codes here instead of in an e-mail. */
  smtp: SmtpSettings | null;
  openExternal(url: string): void;
  /** Writes to the terminal where the program was started, and to no log. */
  print(line: string): void;
}

interface Running {
  issuer: Promise<IssuerConfig>;
  end(): Promise<void>;
}

const REMOTE_ACCESS_PATH = '/remote-access/';

const log = createLogger('account-service');

/**
 * The product account's service where the makers run none: a child of the program, which ends with it. Nothing runs
 * until somebody signs in.
 */
export class OwnAccountService {
  readonly #deps: OwnAccountServiceDeps;
  #running: Running | null = null;

  constructor(deps: OwnAccountServiceDeps) {
    this.#deps = deps;
  }

  /** To be asked before every request: should the service have ended, it starts again in another place. */
  issuer(): Promise<IssuerConfig> {
    this.#running ??= this.#start();
    return this.#running.issuer;
  }

  async deleteData(): Promise<void> {
    await this.#running?.end();
    for (const ending of ['', '-wal', '-shm']) rmSync(this.#deps.file + ending, { force: true });
  }

  #start(): Running {
    const { shell, file, keyHex, codeMinutes, smtp } = this.#deps;
    const ready = Promise.withResolvers<IssuerConfig>();
    const ended = Promise.withResolvers<void>();
    const service = shell.startUtility(join(import.meta.dirname, 'account-service-process.ts'), { args: [file] });
    service.on('message', (message) => {
      const report = message as ServiceReport;
      if (report.kind === 'ready') ready.resolve(report.issuer);
      else if (report.kind === 'mail') this.#show(report.mail);
      else log.error(report.line);
    });
    service.on('exit', (code) => {
      log.info(`ended (${code})`);
      this.#running = null;
      ready.reject(new Error('the account service has ended'));
      ended.resolve();
    });
    // A new key each time: whatever else runs on this computer, or in a web page, is not served.
    const publishableKey = `zv_publishable_${randomBytes(16).toString('hex').slice(1)}`;
    service.post({ keyHex, publishableKey, codeMinutes, smtp } satisfies ServiceOrder);
    return {
      issuer: ready.promise,
      end() {
        service.kill();
        return ended.promise;
      },
    };
  }

  #show({ email, code, link, codeMinutes }: SignInMail): void {
    const { shell, openExternal, print } = this.#deps;
    const isForPhones = decodeURIComponent(link).includes(REMOTE_ACCESS_PATH); // no page there takes a code
    const notification = shell.notify(
      isForPhones
        ? { title: 'Turn on remote access', body: `Click here to sign in ${email}.` }
        : {
            title: `Your Zivra code is ${code}`,
            body: `It signs in ${email} and is valid for ${codeMinutes} minutes. Or click here.`,
          },
    );
    notification.on('click', () => openExternal(link));
    print(isForPhones ? `To turn on remote access, open ${link}` : `Your Zivra code is ${code}. Or open ${link}`);
  }
}
