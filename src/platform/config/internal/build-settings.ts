/**
 * Whoever builds a release fills in these values. The ones here are placeholders: no address under `invalid` resolves.
 * Every address but the two pages is an origin, without a path or a slash at its end.
 */
export const BUILD_SETTINGS = {
  marketplaceUrl: 'https://marketplace.zivra.invalid',
  /** The service through which phones find this program, and its relay. With null no phone can be paired. */
  accessApiUrl: { development: null, production: null } as Record<'development' | 'production', string | null>,
  /** The servers that help a live picture on its way to a phone, by host name. */
  iceHosts: null as { stun: string; turn: string } | null,
  /**
   * The product account's service and the key that names this program to it; the key is no secret. With null the
   * program runs `services/account` by itself, for its own user.
   */
  remoteAccount: null as { issuerUrl: string; publishableKey: string } | null,
  supportEmail: 'support@zivra.invalid',
  termsUrl: 'https://zivra.invalid/terms',
  privacyUrl: 'https://zivra.invalid/privacy',
};

/** Where the Help menu and the settings lead. */
export const ZIVRA_HOMEPAGE_URL = 'https://zivra.invalid/';

/**
 * The mail server for the sign-in codes while the program runs the account service by itself. With null the user reads
 * them in a notification. A password in here is known to everybody who has the build.
 */
export const ACCOUNT_SMTP: { url: string; from: string } | null = null;

/** Where the makers of application forms host them. */
export const FORM_VENDORS = {
  greenhouse: { boardHost: 'boards.greenhouse.io', embedHost: 'job-boards.greenhouse.io' },
  ashby: { host: 'jobs.ashbyhq.com' },
  lever: { host: 'jobs.lever.co' },
};
