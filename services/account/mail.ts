export interface SignInMail {
  email: string;
  code: string;
  /** Leads back to the program that asked, so it works only on the computer where that runs. */
  link: string;
  codeMinutes: number;
}

export interface SmtpSettings {
  /** `smtp://` or `smtps://`, with user and password if the server wants them. */
  url: string;
  from: string;
}

/** A silent server is given up before the caller gives up. */
const TIMEOUTS = { connectionTimeout: 5_000, greetingTimeout: 5_000, socketTimeout: 5_000 };

export async function sendBySmtp({ url, from }: SmtpSettings): Promise<(mail: SignInMail) => Promise<void>> {
  const { createTransport } = await import('nodemailer');
  const isLocal = ['localhost', '127.0.0.1', '[::1]'].includes(new URL(url).hostname);
  const transport = createTransport({ url, requireTLS: !isLocal, ...TIMEOUTS });
  return async (mail) => {
    // As an object, since a text would be read as a list of addresses.
    await transport.sendMail({
      from,
      to: { name: '', address: mail.email },
      subject: 'Sign in to Zivra',
      text: textOf(mail),
    });
  };
}

function textOf({ code, link, codeMinutes }: SignInMail): string {
  return `Your code for Zivra is ${code}

Or open this link on the computer where you are signing in:
${link}

Both work once and for ${codeMinutes} minutes. If you did not ask for them, ignore this e-mail and tell nobody the code.
`;
}
