import { generateKeyPairSync, sign } from 'node:crypto';
import type { LookupAddress } from 'node:dns';
import { once } from 'node:events';
import type { RequestListener } from 'node:http';
import { createServer, request } from 'node:https';
import type { AddressInfo, LookupFunction } from 'node:net';
import type { Internet } from './internal/public-request.ts';

export interface LocalInternet extends Internet {
  /** The addresses to which connections went, in order. */
  readonly reached: string[];
  [Symbol.asyncDispose](): Promise<void>;
}

/**
 * One server on this computer that answers for every address. It has a real certificate for the first name of the
 * table, which says to which addresses the names resolve.
 */
export async function localInternet(names: Record<string, string[]>, answer: RequestListener): Promise<LocalInternet> {
  const [host = 'example.com'] = Object.keys(names);
  const identity = selfSigned(host);
  const server = createServer(identity, answer).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const reached: string[] = [];
  return {
    reached,
    resolve: async (name) =>
      (names[name] ?? []).map((address): LookupAddress => ({ address, family: address.includes(':') ? 6 : 4 })),
    request(url, options) {
      const lookup: LookupFunction = (name, how, found) =>
        options.lookup!(name, { ...how, all: false }, (error, address) => {
          reached.push(String(address));
          found(error, how.all ? [{ address: '127.0.0.1', family: 4 }] : '127.0.0.1', 4);
        });
      return request(url, { ...options, port, ca: identity.cert, lookup });
    },
    async [Symbol.asyncDispose]() {
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}

/** Node reads certificates, but makes none. */
export function selfSigned(host: string): { key: string; cert: string } {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const ecdsaWithSha256 = der(0x30, der(0x06, Buffer.from('2a8648ce3d040302', 'hex')));
  const commonName = der(0x30, der(0x06, Buffer.from('550403', 'hex')), der(0x0c, Buffer.from(host)));
  const name = der(0x30, der(0x31, commonName)); // what counts is the alternative one
  const [begin, end] = [der(0x17, Buffer.from('200101000000Z')), der(0x18, Buffer.from('21200101000000Z'))];
  const alternativeName = der(
    0x30,
    der(0x06, Buffer.from('551d11', 'hex')),
    der(0x04, der(0x30, der(0x82, Buffer.from(host)))),
  );
  const content = der(
    0x30,
    der(0xa0, der(0x02, Buffer.from([2]))),
    der(0x02, Buffer.from([1])),
    ecdsaWithSha256,
    name,
    der(0x30, begin, end),
    name,
    publicKey.export({ type: 'spki', format: 'der' }),
    der(0xa3, der(0x30, alternativeName)),
  );
  const signature = der(0x03, Buffer.from([0]), sign('sha256', content, privateKey));
  const cert = der(0x30, content, ecdsaWithSha256, signature).toString('base64');
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    cert: `-----BEGIN CERTIFICATE-----\n${cert}\n-----END CERTIFICATE-----\n`,
  };
}

function der(tag: number, ...parts: Buffer[]): Buffer {
  const content = Buffer.concat(parts);
  const { length } = content;
  const long = length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff];
  const size = length < 0x80 ? [length] : long; // browsers take the shortest form only
  return Buffer.concat([Buffer.from([tag, ...size]), content]);
}
