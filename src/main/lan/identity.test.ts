import assert from 'node:assert/strict';
import { X509Certificate } from 'node:crypto';
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';
import { fpShort } from '../../shared/people.ts';
import { generateTlsMaterial } from './certificate.ts';
import { fpOfPem } from './connection/fingerprint.ts';
import { IdentityStore } from './identity.ts';

function identityFile(t: TestContext, content?: string) {
  t.mock.method(console, 'log', () => {});
  const dir = temporaryFolder();
  const path = join(dir, 'identity.json');
  if (content !== undefined) writeFileSync(path, content);
  return { dir, path, read: () => JSON.parse(readFileSync(path, 'utf8')) };
}

test('the certificate proves its own key for 10,950 days', () => {
  const now = Date.UTC(2026, 0, 2, 3, 4, 5);
  const { tlsKey, tlsCert } = generateTlsMaterial(now);
  const certificate = new X509Certificate(tlsCert);
  const { subject, issuer, serialNumber, validFrom, validTo, publicKey } = certificate;
  assert.ok(certificate.verify(publicKey));
  assert.deepEqual([subject, issuer], ['CN=talvero-device', 'CN=talvero-device']);
  assert.match(serialNumber, /^01[0-9A-F]{16}$/);
  assert.deepEqual([validFrom, validTo], ['Jan  2 03:04:05 2026 GMT', 'Dec 26 03:04:05 2055 GMT']);
  assert.equal(publicKey.asymmetricKeyDetails?.modulusLength, 2048);
  assert.match(tlsKey, /^-----BEGIN PRIVATE KEY-----/);
  assert.equal(fpOfPem('damaged'), null);
});

test('a fingerprint is shortened for the eye', () => {
  const full = `9f3a0c7eb12d44e8${'0'.repeat(48)}`;
  const cases = { [full]: '9F3A-0C7E-B12D-44E8', abcde: 'ABCD-E', abcd: 'ABCD', '': '' };
  for (const [fingerprint, short] of Object.entries(cases)) assert.equal(fpShort(fingerprint), short);
  assert.equal(fpShort(undefined), '');
});

test('a device is made once and keeps its id and key', t => {
  const { dir, path, read } = identityFile(t);
  const { identity } = new IdentityStore(dir);
  assert.deepEqual(Object.keys(read()), ['deviceId', 'name', 'unnamed', 'tlsKey', 'tlsCert']);
  assert.match(readFileSync(path, 'utf8'), /^\{\n {2}"deviceId": "[0-9a-f-]{36}",\n/);
  if (process.platform !== 'win32') assert.equal(statSync(path).mode & 0o777, 0o600);
  assert.deepEqual(new IdentityStore(dir).identity, identity);
  assert.deepEqual(readdirSync(dir), ['identity.json']);
});

test('an older file gains a key and keeps the rest, with the name as others see it', t => {
  const typed = 'Ân '.normalize('NFD');
  const { dir, read } = identityFile(t, `{"deviceId":"an","name":"${typed}","bday":"1-2"}`);
  const { tlsCert } = new IdentityStore(dir).identity;
  assert.ok(new X509Certificate(tlsCert));
  const { deviceId, name, bday } = read();
  assert.deepEqual([deviceId, name, bday], ['an', 'Ân', '1-2']);
});

test('a damaged file is set aside', t => {
  const error = t.mock.method(console, 'error', () => {});
  for (const damaged of ['{"deviceId":"an","na', '\0\0\0', 'null', '{"name":"An"}']) {
    const { dir } = identityFile(t, damaged);
    assert.match(new IdentityStore(dir).identity.deviceId, /^[0-9a-f-]{36}$/);
    const aside = readdirSync(dir).find(name => name.startsWith('identity.json.damaged'));
    assert.equal(readFileSync(join(dir, aside!), 'utf8'), damaged);
  }
  assert.equal(error.mock.callCount(), 4);
});

test('name, birthday and picture are saved at once', t => {
  const { dir, read } = identityFile(t);
  const store = new IdentityStore(dir);
  const before = store.identity.name;
  assert.equal(store.setName('   ').name, before);
  store.setName('  Nguyễn Thị Ánh  ');
  store.setBday('29-2');
  store.setAvatar('data:image/jpeg;base64,AA==');
  // printf 'data:image/jpeg;base64,AA==' | sha256sum
  assert.deepEqual(
    [read().name, read().bday, read().avatarHash],
    ['Nguyễn Thị Ánh', '29-2', '5494ce9fe5e744ee'],
  );
  store.setBday(null);
  assert.equal('bday' in read(), false);
});
