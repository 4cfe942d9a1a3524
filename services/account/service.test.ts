import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { globSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { openDatabase } from './database.ts';
import { type SignInMail, sendBySmtp } from './mail.ts';
import { startAccountService } from './service.ts';
import type { TokenAnswer } from './sessions.ts';
import { SignIns } from './sign-ins.ts';

const KEY = 'zv_publishable_of_the_test';
const CALLBACK = 'http://127.0.0.1:5000/zivra-account/callback';
const MINUTE = 60_000;
const verifier = 'v'.repeat(43);
const challenge = createHash('sha256').update(verifier).digest('base64url');

test('a code signs in once, and takes the link of its e-mail along', async (t) => {
  const service = await start(t);
  const mail = await service.request('Ada@Example.com');
  assert.match(mail.code, /^\d{6}$/);
  assert.equal(mail.email, 'ada@example.com');

  const first = await service.verify('ada@example.com', mail.code);
  assert.equal(first.status, 200);
  assert.equal(first.body.user.email, 'ada@example.com');
  assert.equal((await service.verify('ada@example.com', mail.code)).status, 403);
  assert.equal((await service.exchange(mail.link)).status, 403);

  const again = await service.verify('ada@example.com', (await service.request('ada@example.com')).code);
  assert.equal(again.body.user.id, first.body.user.id);
});

test('a link signs in once, and only whoever asked for it', async (t) => {
  const service = await start(t);
  const mail = await service.request('ada@example.com');
  assert.ok(mail.link.startsWith(`${CALLBACK}?code=`));
  assert.match(linkCode(mail.link), /^[A-Za-z0-9-]{8,128}$/);

  assert.equal((await service.exchange(mail.link, 'w'.repeat(43))).status, 403);
  assert.equal((await service.exchange(`${mail.link.slice(0, -1)}x`)).status, 403);
  assert.equal((await service.exchange(mail.link)).status, 200);
  assert.equal((await service.exchange(mail.link)).status, 403);
  assert.equal((await service.verify(mail.email, mail.code)).status, 403);
});

test('a code bears five guesses, its link does not mind', async (t) => {
  const service = await start(t);
  const mail = await service.request('ada@example.com');
  for (let guess = 0; guess < 5; guess++) {
    assert.equal((await service.verify(mail.email, other(mail.code))).status, 403);
  }
  assert.equal((await service.verify(mail.email, mail.code)).status, 403);
  assert.equal((await service.exchange(mail.link)).status, 200);
});

test('a guess that cannot be counted is not looked at', (t) => {
  const database = openDatabase(':memory:', null);
  t.after(() => database.close());
  const signIns = new SignIns(database, 60);
  const signIn = signIns.begin('ada@example.com', challenge)!;
  signIns.open(signIn);
  // Fails like a full disk: only when the change is committed.
  database.exec(`
    CREATE TABLE failures (account TEXT REFERENCES accounts DEFERRABLE INITIALLY DEFERRED);
    CREATE TRIGGER fail AFTER UPDATE OF guesses ON sign_ins BEGIN INSERT INTO failures VALUES ('none'); END;
  `);
  assert.throws(() => signIns.takeCode(signIn.email, other(signIn.code)));
});

test('code and link end with their time', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const service = await start(t);
  const early = await service.request('ada@example.com');
  t.mock.timers.tick(60 * MINUTE - 1);
  assert.equal((await service.verify(early.email, early.code)).status, 200);

  const late = await service.request('ada@example.com');
  t.mock.timers.tick(60 * MINUTE);
  assert.equal((await service.verify(late.email, late.code)).status, 403);
  assert.equal((await service.exchange(late.link)).status, 403);
});

test('a new code ends the earlier one, but not before it is on its way', async (t) => {
  const service = await start(t);
  const [first, second] = [await service.request('ada@example.com'), await service.request('ada@example.com')];
  assert.equal((await service.verify(first.email, first.code)).status, 403);

  service.send = () => Promise.reject(Object.assign(new Error('no ada@example.com here'), { code: 'EENVELOPE' }));
  assert.equal((await service.post('otp', signInBody('ada@example.com'))).status, 500);
  assert.equal((await service.verify(second.email, second.code)).status, 200);
  assert.deepEqual(service.log, ['/auth/v1/otp failed: Error EENVELOPE']);
});

test('too many requests are refused, for an address and in all', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const database = openDatabase(':memory:', null);
  t.after(() => database.close());
  const signIns = new SignIns(database, 60);
  const accepted = (emails: string[]) => emails.filter((email) => signIns.begin(email, challenge)).length;
  assert.equal(accepted(Array(10).fill('ada@example.com')), 6);
  assert.equal(accepted(Array.from({ length: 1_000 }, (_, index) => `${index}@example.com`)), 594);
  t.mock.timers.tick(60 * MINUTE);
  assert.equal(accepted(['ada@example.com']), 1);
});

test('whoever signs in may do so again and again', async (t) => {
  const service = await start(t);
  for (let time = 0; time < 10; time++) assert.equal((await service.signIn('ada@example.com')).status, 200);
});

test('a lost answer locks nobody out, a stolen refresh token ends the session', async (t) => {
  const service = await start(t);
  const { body: first } = await service.signIn('ada@example.com');
  await service.refresh(first); // its answer is lost
  const second = await service.refresh(first);
  const third = await service.refresh(second.body);
  assert.deepEqual([second.status, third.status], [200, 200]);
  assert.equal(third.body.user.id, first.user.id);

  assert.equal((await service.refresh(first)).status, 403);
  assert.equal((await service.refresh(third.body)).status, 403);
});

test('signing out ends one session, with a token that is still valid', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const service = await start(t);
  const { body: here } = await service.signIn('ada@example.com');
  const { body: there } = await service.signIn('ada@example.com');
  const signOut = ({ access_token }: TokenAnswer) =>
    service.post('logout?scope=local', undefined, { authorization: `Bearer ${access_token}` });
  assert.equal((await signOut(here)).status, 204);
  assert.equal((await signOut(here)).status, 401);
  assert.equal((await service.refresh(here)).status, 403);

  t.mock.timers.tick(there.expires_in * 1_000);
  assert.equal((await signOut(there)).status, 401);
  assert.equal((await service.refresh(there)).status, 200);
});

test('a session that nobody renews for a year ends', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const service = await start(t);
  const { body } = await service.signIn('ada@example.com');
  t.mock.timers.tick(365 * 24 * 60 * MINUTE);
  assert.equal((await service.refresh(body)).status, 403);
});

const callbacks: [url: string, isAccepted: boolean][] = [
  [CALLBACK, true],
  ['http://127.0.0.1:1/remote-access/callback', true],
  ['https://127.0.0.1:5000/zivra-account/callback', false],
  ['http://localhost:5000/zivra-account/callback', false],
  ['http://127.0.0.1/zivra-account/callback', false],
  ['http://127.0.0.1:5000/callback', false],
  ['http://127.0.0.1:5000/zivra-account/callback?to=https://evil.example', false],
  ['http://127.0.0.1:5000@evil.example/zivra-account/callback', false],
  ['http://127.0.0.1:5000/zivra-account/callback\n', false],
  ['', false],
];

test('a link leads to one of the two pages on this computer only', async (t) => {
  const service = await start(t);
  for (const [index, [url, isAccepted]] of callbacks.entries()) {
    const { status } = await service.post('otp', signInBody(`${index}@example.com`), {}, url);
    assert.equal(status, isAccepted ? 200 : 400, url);
  }
  assert.equal(service.mails.length, callbacks.filter(([, isAccepted]) => isAccepted).length);
});

const refusals: { name: string; path?: string; body?: unknown; headers?: Record<string, string>; status: number }[] = [
  { name: 'a wrong key', headers: { apikey: `${KEY}x` }, status: 401 },
  { name: 'an unknown path', path: 'users', status: 404 },
  { name: 'a name that every object has', path: '../../constructor', status: 404 },
  { name: 'no body', path: 'verify', status: 400 },
  { name: 'a body that is too long', path: 'verify', body: { text: 'x'.repeat(100_000) }, status: 400 },
  { name: 'no address', body: signInBody('ada'), status: 400 },
  { name: 'no challenge', body: { ...signInBody('ada@example.com'), code_challenge: '' }, status: 400 },
  { name: 'a plain challenge', body: { ...signInBody('a@example.com'), code_challenge_method: 'plain' }, status: 400 },
  { name: 'an unknown grant', path: 'token?grant_type=password', body: {}, status: 400 },
];

test('what the service does not know is refused', async (t) => {
  const service = await start(t);
  for (const { name, path = 'otp', body, headers, status } of refusals) {
    assert.equal((await service.post(path, body, headers)).status, status, name);
  }
  assert.equal((await fetch(`${service.url}/auth/v1/otp`)).status, 404);
  assert.deepEqual([service.mails, service.log], [[], []]);
});

test('neither the file nor the log holds a secret', async (t) => {
  const service = await start(t);
  const pending = await service.request('bob@example.com');
  const { body } = await service.signIn('ada@example.com');
  const files = globSync(join(service.folder, '*')).map((file) => readFileSync(file));
  assert.ok(files.some((bytes) => bytes.includes(body.user.id)));
  for (const secret of [pending.code, linkCode(pending.link), body.access_token, body.refresh_token]) {
    assert.ok(!files.some((bytes) => bytes.includes(secret)));
  }
  assert.deepEqual(service.log, []);
});

test('a mail server gets the code and the whole link', async (t) => {
  const server = createServer((socket) => {
    let isText = false;
    socket.write('220 test\r\n');
    socket.on('data', (data) => {
      received += data;
      if (isText && !received.endsWith('\r\n.\r\n')) return;
      isText = String(data).startsWith('DATA');
      socket.write(isText ? '354 go on\r\n' : '250 fine\r\n');
    });
  });
  let received = '';
  t.after(() => server.close());
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');

  const url = `smtp://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const send = await sendBySmtp({ url, from: 'Zivra <account@example.com>' });
  const link = `${CALLBACK}?code=${'0123456789abcdef'.repeat(6)}`;
  const mail = { email: 'ada@example.com', code: '012345', link, codeMinutes: 60 };
  await assert.rejects(send({ ...mail, email: 'ada,bob@example.com' })); // no list of two addresses
  assert.equal(received, '');
  await send(mail);
  assert.match(received, /^RCPT TO:<ada@example\.com>\r$/m);
  const text = received.replaceAll('=\r\n', '').replaceAll('=3D', '=');
  assert.ok(text.includes('012345') && text.includes(`\n${link}\r\n`));
});

async function start(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'zivra-account-'));
  const mails: SignInMail[] = [];
  const log: string[] = [];
  const own = { send: (mail: SignInMail): unknown => mails.push(mail) };
  const service = await startAccountService({
    file: join(folder, 'accounts.db'),
    publishableKey: KEY,
    codeMinutes: 60,
    send: (mail) => own.send(mail),
    log: (line) => log.push(line),
  });
  t.after(() => {
    service.close();
    rmSync(folder, { recursive: true });
  });
  const url = `http://127.0.0.1:${service.port}`;

  async function post(path: string, body?: unknown, headers = {}, callback = CALLBACK) {
    const query = path === 'otp' ? `?redirect_to=${encodeURIComponent(callback)}` : '';
    const answer = await fetch(`${url}/auth/v1/${path}${query}`, {
      method: 'POST',
      headers: { apikey: KEY, ...headers },
      ...(body !== undefined && { body: JSON.stringify(body) }),
    });
    const text = await answer.text();
    return { status: answer.status, body: (text ? JSON.parse(text) : null) as TokenAnswer };
  }
  async function request(email: string) {
    assert.equal((await post('otp', signInBody(email))).status, 200);
    return mails.at(-1)!;
  }
  const verify = (email: string, token: string) => post('verify', { type: 'email', email, token });
  return Object.assign(own, {
    folder,
    url,
    mails,
    log,
    post,
    request,
    verify,
    signIn: async (email: string) => verify(email, (await request(email)).code),
    exchange: (link: string, code_verifier = verifier) =>
      post('token?grant_type=pkce', { auth_code: linkCode(link), code_verifier }),
    refresh: ({ refresh_token }: TokenAnswer) => post('token?grant_type=refresh_token', { refresh_token }),
  });
}

function signInBody(email: string) {
  return { email, create_user: true, code_challenge: challenge, code_challenge_method: 's256' };
}

function linkCode(link: string): string {
  return new URL(link).searchParams.get('code')!;
}

function other(code: string): string {
  return code === '000000' ? '000001' : '000000';
}
