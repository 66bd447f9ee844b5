import { generateKeyPairSync, randomBytes, sign, X509Certificate } from 'node:crypto';
import { DAY_MS } from '../../shared/units.ts';

export interface TlsMaterial {
  /** PEM. */
  tlsKey: string;
  tlsCert: string;
}

const COMMON_NAME = 'talvero-device';
const VALID_MS = 10_950 * DAY_MS;

/** The few ASN.1 types that a plain certificate needs, in their DER encoding. */
const der = (tag: number, ...content: Buffer[]): Buffer => {
  const { length } = Buffer.concat(content);
  // From 128 on, the length's own bytes follow their count.
  const size =
    length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff];
  return Buffer.concat([Buffer.from([tag, ...size]), ...content]);
};
const sequence = (...content: Buffer[]) => der(0x30, ...content);
const set = (...content: Buffer[]) => der(0x31, ...content);
const integer = (hex: string) => der(0x02, Buffer.from(hex, 'hex'));
const objectId = (hex: string) => der(0x06, Buffer.from(hex, 'hex'));
const NULL = der(0x05);
const bits = (bytes: Buffer) => der(0x03, Buffer.from([0]), bytes);
/** A UTCTime holds two digits of the year and ends with 2049. */
const time = (ms: number) => {
  const digits = `${new Date(ms).toISOString().slice(0, 19).replace(/\D/g, '')}Z`;
  return digits < '2050' ? der(0x17, Buffer.from(digits.slice(2))) : der(0x18, Buffer.from(digits));
};

const SHA256_WITH_RSA = sequence(objectId('2a864886f70d01010b'), NULL);
const NAME = sequence(set(sequence(objectId('550403'), der(0x0c, Buffer.from(COMMON_NAME)))));

export const generateKeys = () => generateKeyPairSync('rsa', { modulusLength: 2048 });

/** A new RSA key with its self-signed certificate. Blocks for up to two seconds, unless the key is given. */
export function generateTlsMaterial(
  now = Date.now(),
  { privateKey, publicKey } = generateKeys(),
): TlsMaterial {
  const unsigned = sequence(
    der(0xa0, integer('02')), // X.509 version 3
    integer(`01${randomBytes(8).toString('hex')}`),
    SHA256_WITH_RSA,
    NAME,
    sequence(time(now), time(now + VALID_MS)),
    NAME,
    publicKey.export({ type: 'spki', format: 'der' }),
  );
  const certificate = sequence(unsigned, SHA256_WITH_RSA, bits(sign('sha256', unsigned, privateKey)));
  return {
    tlsKey: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    tlsCert: new X509Certificate(certificate).toString(),
  };
}
