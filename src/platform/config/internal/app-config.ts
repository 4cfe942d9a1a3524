import { BUILD_SETTINGS } from './build-settings.ts';

const REMOTE_ENVIRONMENTS = ['development', 'staging', 'production'] as const;
const ORIGIN_RE = /^https:\/\/[a-z0-9.-]+(:\d{1,5})?$/;
const LOOPBACK_RE = /^http:\/\/127\.0\.0\.1:\d{1,5}$/;
const GOOGLE_CLIENT_RE = /^\d+-[A-Za-z0-9_-]+\.apps\.googleusercontent\.com$/;
const MAX_GOOGLE_CLIENT = 512;

export interface AppConfig {
  /** Without a client id the Google connectors are not offered. */
  google: { clientId: string | null };
  marketplaceUrl: string;
  remoteAccess: RemoteAccessConfig;
  /** Null when the program runs the service itself; only then does its address come later. */
  remoteAccount: { issuerUrl: string; publishableKey: string } | null;
  zivraAccount: { codeMinutes: number; supportEmail: string; termsUrl: string; privacyUrl: string };
  liveView: boolean;
}

export interface RemoteAccessConfig {
  environment: (typeof REMOTE_ENVIRONMENTS)[number];
  /** Null while there is no service for phones. */
  accessApiUrl: string | null;
  /** The only ones through which live pictures may be relayed. Null while there are none. */
  iceHosts: { stun: string; turn: string } | null;
  autoApprovePairing: boolean;
}

const { marketplaceUrl, accessApiUrl, iceHosts, remoteAccount, supportEmail, termsUrl, privacyUrl } = BUILD_SETTINGS;

const PRODUCTION: AppConfig = {
  google: { clientId: null },
  marketplaceUrl,
  remoteAccess: {
    environment: 'production',
    accessApiUrl: accessApiUrl.production,
    iceHosts,
    autoApprovePairing: false,
  },
  remoteAccount,
  zivraAccount: { codeMinutes: 60, supportEmail, termsUrl, privacyUrl },
  liveView: false,
};

const DEVELOPMENT: AppConfig = {
  ...PRODUCTION,
  remoteAccess: {
    environment: 'development',
    accessApiUrl: accessApiUrl.development,
    iceHosts,
    autoApprovePairing: true,
  },
  liveView: true,
};

let config: AppConfig | null = null;

/** One record for the life of the process. Throws while an override is unusable. */
export function getAppConfig(isPackaged: boolean): AppConfig {
  config ??= buildAppConfig(isPackaged, process.env);
  return config;
}

export function buildAppConfig(isPackaged: boolean, environment: NodeJS.ProcessEnv): AppConfig {
  const profile = isPackaged ? PRODUCTION : DEVELOPMENT;
  const overrides = readEnvOverrides(environment);
  return {
    ...profile,
    google: { clientId: resolveGoogleClient(profile.google.clientId, overrides.googleClient, isPackaged) },
    marketplaceUrl: resolveMarketplaceUrl(profile.marketplaceUrl, overrides.marketplaceUrl, isPackaged),
    remoteAccess: resolveRemoteAccess(profile.remoteAccess, overrides.remoteAccess, isPackaged),
  };
}

function readEnvOverrides(environment: NodeJS.ProcessEnv) {
  return {
    googleClient: environment.ZIVRA_GOOGLE_CLIENT_ID,
    marketplaceUrl: environment.ZIVRA_MARKETPLACE_URL,
    remoteAccess: {
      environment: environment.ZIVRA_REMOTE_ENVIRONMENT,
      accessApiUrl: environment.ZIVRA_REMOTE_ACCESS_URL,
    },
  };
}

function resolveGoogleClient(base: string | null, raw: string | undefined, isPackaged: boolean): string | null {
  const clientId = (!isPackaged && raw?.trim()) || base;
  if (clientId !== null && (clientId.length > MAX_GOOGLE_CLIENT || !GOOGLE_CLIENT_RE.test(clientId))) {
    throw new Error('Invalid Google Desktop OAuth client ID');
  }
  return clientId;
}

function resolveMarketplaceUrl(base: string, raw: string | undefined, isPackaged: boolean): string {
  return !isPackaged && raw && (ORIGIN_RE.test(raw) || LOOPBACK_RE.test(raw)) ? raw : base;
}

/** Both overrides or neither, so that no run mixes one deployment's address with another's identity. */
function resolveRemoteAccess(
  base: RemoteAccessConfig,
  raw: { environment?: string | undefined; accessApiUrl?: string | undefined },
  isPackaged: boolean,
): RemoteAccessConfig {
  const environment = REMOTE_ENVIRONMENTS.find((name) => name === raw.environment?.trim());
  const url = raw.accessApiUrl?.trim();
  if (isPackaged || !environment || !url || !(ORIGIN_RE.test(url) || LOOPBACK_RE.test(url))) return base;
  return { ...base, environment, accessApiUrl: url };
}
