export { type SignInMail, sendBySmtp, type SmtpSettings } from './mail.ts';
export { type AccountService, type AccountServiceOptions, startAccountService } from './service.ts';
