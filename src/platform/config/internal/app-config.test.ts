/*
 * Checks which environment variables may change the configuration, and that a packaged build
 * ignores them. Nearly all tests hand their own variables to `buildAppConfig`, which keeps nothing
 * between calls. Only the last goes through `getAppConfig`, which reads the real environment and
 * keeps its result for the whole process.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildAppConfig, getAppConfig } from './app-config.ts';

const GOOGLE_CLIENT = '123-abc_D-e.apps.googleusercontent.com';
const OVERRIDES = {
  ZIVRA_GOOGLE_CLIENT_ID: GOOGLE_CLIENT,
  ZIVRA_MARKETPLACE_URL: 'https://shop.example',
  ZIVRA_REMOTE_ENVIRONMENT: 'staging',
  ZIVRA_REMOTE_ACCESS_URL: 'https://access.example:8443',
};

test('a packaged build takes nothing from the environment', () => {
  const config = buildAppConfig(true, OVERRIDES);
  // Comparing with an empty environment covers every field, including those not named below.
  assert.deepEqual(config, buildAppConfig(true, {}));
  assert.equal(config.remoteAccess.environment, 'production');
  assert.equal(config.remoteAccess.autoApprovePairing, false);
  assert.equal(config.liveView, false);
});

test('an unpackaged build takes every sound override', () => {
  const config = buildAppConfig(false, OVERRIDES);
  assert.equal(config.google.clientId, GOOGLE_CLIENT);
  assert.equal(config.marketplaceUrl, 'https://shop.example');
  // `iceHosts` comes from the build settings, so this expectation depends on them. Pairing stays
  // automatic under 'staging' because only the environment and the address are replaced.
  assert.deepEqual(config.remoteAccess, {
    environment: 'staging',
    accessApiUrl: 'https://access.example:8443',
    iceHosts: null,
    autoApprovePairing: true,
  });
  assert.equal(config.liveView, true);
});

/**
 * A missing `clientId` means that the build must throw; null means that it succeeds without a
 * client. The padding adds digits in front, so the long value still fits the pattern and fails by
 * its length alone.
 */
const googleClients: { name: string; value: string; clientId?: string | null }[] = [
  { name: 'blanks around it are dropped', value: ` ${GOOGLE_CLIENT}\t`, clientId: GOOGLE_CLIENT },
  { name: 'only blanks count as none', value: '  ', clientId: null },
  { name: 'another domain is refused', value: '123-abc.apps.example.com' },
  { name: 'more than 512 characters are refused', value: GOOGLE_CLIENT.padStart(513, '1') },
];

for (const { name, value, clientId } of googleClients) {
  test(`Google client id: ${name}`, () => {
    const build = () => buildAppConfig(false, { ZIVRA_GOOGLE_CLIENT_ID: value }).google.clientId;
    if (clientId === undefined) assert.throws(build, { message: 'Invalid Google Desktop OAuth client ID' });
    else assert.equal(build(), clientId);
  });
}

/**
 * A loopback address needs its port, and blanks are not trimmed here, unlike in the remote pair.
 */
const marketplaces: [url: string, isAccepted: boolean][] = [
  ['http://127.0.0.1:8080', true],
  ['http://127.0.0.1', false],
  ['http://localhost:8080', false],
  ['https://shop.example/', false],
  ['https://shop.example/path', false],
  ['https://Shop.example', false],
  [' https://shop.example', false],
];

for (const [url, isAccepted] of marketplaces) {
  test(`the marketplace address "${url}" is ${isAccepted ? 'accepted' : 'ignored'}`, () => {
    const { marketplaceUrl } = buildAppConfig(false, { ZIVRA_MARKETPLACE_URL: url });
    // None of the addresses is the default one, so equality means that the override was taken.
    assert.equal(marketplaceUrl === url, isAccepted);
  });
}

/**
 * Both values must be usable, or the whole pair is dropped.
 */
const remotePairs: { name: string; environment?: string; url?: string; isTaken: boolean }[] = [
  { name: 'on this computer', environment: 'staging', url: 'http://127.0.0.1:8080', isTaken: true },
  { name: 'with blanks', environment: ' staging ', url: ' https://a.example ', isTaken: true },
  { name: 'without the address', environment: 'staging', isTaken: false },
  { name: 'without the environment', url: 'https://a.example', isTaken: false },
  { name: 'in capitals', environment: 'Staging', url: 'https://a.example', isTaken: false },
  { name: 'without encryption', environment: 'staging', url: 'http://a.example', isTaken: false },
  { name: 'with a path', environment: 'staging', url: 'https://a.example/api', isTaken: false },
];

for (const { name, environment, url, isTaken } of remotePairs) {
  test(`a remote environment ${name} is ${isTaken ? 'taken' : 'ignored'}`, () => {
    const variables = { ZIVRA_REMOTE_ENVIRONMENT: environment, ZIVRA_REMOTE_ACCESS_URL: url };
    const { remoteAccess } = buildAppConfig(false, variables);
    const { remoteAccess: base } = buildAppConfig(false, {});
    // Everything but these two fields must still come from the base.
    const taken = { ...base, environment: 'staging', accessApiUrl: url?.trim() };
    assert.deepEqual(remoteAccess, isTaken ? taken : base);
  });
}

test('the configuration is built once', () => {
  // Strict `equal` compares identity, so two equal but separate records would fail.
  assert.equal(getAppConfig(false), getAppConfig(false));
});
