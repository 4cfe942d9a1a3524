export { type SignInMail, type SmtpSettings, sendBySmtp } from './mail.ts';
export { type AccountService, type AccountServiceOptions, startAccountService } from './service.ts';
