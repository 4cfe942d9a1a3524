export { type SignInMail, type SmtpSettings, sendBySmtp } from './mail.ts';
export { startAccountService } from './service.ts';
