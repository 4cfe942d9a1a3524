/** The service by itself. The README beside it names its settings. */
import { type SignInMail, sendBySmtp, startAccountService } from './index.ts';

const {
  ZIVRA_ACCOUNT_KEY: publishableKey,
  ZIVRA_ACCOUNT_FILE: file = 'accounts.db',
  ZIVRA_ACCOUNT_HOST: host = '127.0.0.1',
  ZIVRA_ACCOUNT_PORT: port = '8080',
  ZIVRA_ACCOUNT_SMTP_URL: smtpUrl,
  ZIVRA_ACCOUNT_MAIL_FROM: from,
} = process.env;

const print = (line: string) => void process.stdout.write(`${line}\n`);

if (!publishableKey || (smtpUrl && !from)) {
  print('Set ZIVRA_ACCOUNT_KEY, and with ZIVRA_ACCOUNT_SMTP_URL also ZIVRA_ACCOUNT_MAIL_FROM.');
  process.exit(2);
}
const service = await startAccountService({
  file,
  host,
  port: Number(port),
  publishableKey,
  codeMinutes: 60,
  send: smtpUrl && from ? await sendBySmtp({ url: smtpUrl, from }) : printMail,
  log: print,
});
print(`The account service listens at http://${host}:${service.port}`);
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => service.close());

/** Without the address, which may hold control characters. */
function printMail({ code, link }: SignInMail): void {
  print(`The code is ${code}, the link ${link}`);
}
