/*
 * Logs in to FTP servers with and without TLS, and checks when a login needs the person's answer,
 * when an earlier answer is enough and when it is refused. The logins within a test build on each
 * other: what is agreed to in one decides how the next one ends, so their order matters.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { agreeing } from '../../../test/peers/person';
import { makeCertificate } from '../../../test/peers/proxies';
import { startScriptedFtp } from '../../../test/peers/scripted_ftp';
import { until } from '../../../test/peers/until';
import { accessToFtp, canRunFtpServer, startFtpServer } from '../../../test/peers/vsftpd';
import { logInToFtp } from '../ftp/client';
import { dismiss, forgetKnown, openNotices } from './notices';

let handles: Handles;
beforeEach(() => {
  handles = openHandles();
});
afterEach(() => handles.close());

test.skipIf(!canRunFtpServer)('a certificate is asked about once, and another one is refused', async () => {
  const tls = ['force_local_logins_ssl=YES'];
  const first = await startFtpServer(tls, makeCertificate());
  const access = accessToFtp(first, { secure: 1 });
  (await agreeing(logInToFtp(access))).close();
  // Nobody answers here, so this passes only if the first login's certificate was remembered.
  (await logInToFtp(access)).close();
  await first.stop();

  // The port stays the same, so that the new certificate appears at an address that is already
  // known.
  const other = await startFtpServer(tls, makeCertificate(), first.port);
  await expect(logInToFtp(access)).rejects.toThrow('证书已改变');
  const [notice] = openNotices();
  expect(notice).toMatchObject({ kind: 'changed', known: [{ certificate: { holder: 'localhost' } }] });
  // The refusal has to come before even the user name is sent.
  expect(other.log()).not.toContain('"USER');
  // With the old certificate forgotten, the server counts as new, and the next login asks instead
  // of refusing.
  forgetKnown(notice?.id ?? '');
  (await agreeing(logInToFtp(access))).close();
  await other.stop();
});

test('a password travels as plain text only where the person has agreed, once', async () => {
  // The address is from a range reserved for documentation, so these logins fail even after
  // consent; only the reason for the failure tells the cases apart.
  const access = accessToFtp({ port: 21 }, { host: '192.0.2.1', timeout: 1 });
  const opening = logInToFtp(access);
  await until(() => expect(openNotices()).toMatchObject([{ kind: 'unencrypted', host: '192.0.2.1' }]));
  dismiss(openNotices()[0]?.id ?? '');
  await expect(opening).rejects.toThrow('未同意以明文发送密码');
  const agreed = agreeing(logInToFtp(access));
  await expect(agreed).rejects.not.toThrow('未同意');
  await expect(logInToFtp(access)).rejects.not.toThrow('未同意');
  expect(openNotices()).toEqual([]);

  // Nobody has agreed to anything for this server, which the test itself runs, and yet the login
  // must go through.
  const here = await startScriptedFtp({ listings: {} });
  (await logInToFtp(accessToFtp(here))).close();
  here.close();
});
