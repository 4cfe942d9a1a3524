export { install } from './internal/install.ts';
export {
  AccountError,
  type AccountTokens,
  type EmailSignInHandle,
  type IssuerConfig,
  signOutAccount,
  startEmailSignIn,
} from './internal/issuer-client.ts';
