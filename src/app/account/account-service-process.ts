import {
  type SignInMail,
  type SmtpSettings,
  sendBySmtp,
  startAccountService,
} from '../../../services/account/index.ts';
import type { IssuerConfig } from '../../platform/zivra-account/index.ts';
import { errorMessage } from '../../shared/error-message.ts';
import type { UtilityParent } from '../../shell/types.ts';

export interface ServiceOrder {
  keyHex: string | null;
  publishableKey: string;
  codeMinutes: number;
  smtp: SmtpSettings | null;
}

export type ServiceReport =
  { kind: 'ready'; issuer: IssuerConfig } | { kind: 'mail'; mail: SignInMail } | { kind: 'fault'; line: string };

/**
 * The account service as a child of the program. It gets its file as an argument, and one message that starts it.
 */
export default function run(parent: UtilityParent): void {
  const file = process.argv[2]!;
  const report = (it: ServiceReport) => parent.post(it);
  parent.on('message', async ({ message }) => {
    const { smtp, ...order } = message as ServiceOrder;
    try {
      const { port } = await startAccountService({
        ...order,
        file,
        send: smtp ? await sendBySmtp(smtp) : (mail) => report({ kind: 'mail', mail }),
        log: (line) => report({ kind: 'fault', line }),
      });
      const issuer = { issuerUrl: `http://127.0.0.1:${port}`, publishableKey: order.publishableKey };
      report({ kind: 'ready', issuer });
    } catch (error) {
      report({ kind: 'fault', line: errorMessage(error) });
      process.disconnect(); // ends the process, but not before the report has left
    }
  });
}
