import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TRUSTED_OPENER_ORIGIN, validateWebviewNavigationUrl } from './navigationPolicy.ts';

const reasonOf = (url: string, opener?: string) => {
  const verdict = validateWebviewNavigationUrl(url, opener);
  return verdict.allowed ? undefined : verdict.reason;
};

test('addresses other than web pages are refused from everywhere, with the reason', () => {
  const metadata = (host: string) => `Blocked cloud metadata or link-local host: ${host}`;
  const cases: [url: string, reason: string][] = [
    ['not a url', 'Invalid URL'],
    ['', 'Invalid URL'],
    ['FTP://Host.test/', 'Disallowed URL protocol: ftp:'],
    ['file:///etc/passwd', 'Disallowed URL protocol: file:'],
    ['javascript:alert(1)', 'Disallowed URL protocol: javascript:'],
    ['http://.../', 'Empty hostname'],
    ['http://169.254.169.254/latest', metadata('169.254.169.254')],
    ['http://2852039166/', metadata('169.254.169.254')],
    ['http://[::ffff:169.254.169.254]/', metadata('::ffff:a9fe:a9fe')],
    ['http://100.100.100.200/', metadata('100.100.100.200')],
    ['http://[fd00:ec2::254]/', metadata('fd00:ec2::254')],
    ['http://[::192.0.0.192]/', metadata('::c000:c0')],
    ['http://Metadata./', metadata('metadata')],
    ['http://[fe80::1]/', metadata('fe80::1')],
    ['http://Instance-Data.ec2.internal./', metadata('instance-data.ec2.internal')],
    ['http://x.instance-data/', metadata('x.instance-data')],
  ];
  for (const [url, reason] of cases) {
    for (const opener of [undefined, 'https://a.test', TRUSTED_OPENER_ORIGIN]) {
      assert.equal(reasonOf(url, opener), reason, url);
    }
  }
});

test('only pages from this machine may navigate to it and to private networks', () => {
  const hosts: [written: string, judged: string][] = [
    ['localhost:3000', 'localhost'],
    ['APP.localhost', 'app.localhost'],
    ['localhost.', 'localhost'],
    ['127.9.9.9', '127.9.9.9'],
    ['2130706433', '127.0.0.1'],
    ['0x7f.1', '127.0.0.1'],
    ['0.0.0.0', '0.0.0.0'],
    ['[::]', '::'],
    ['[::1]', '::1'],
    ['[::2]', '::2'],
    ['[::ffff:127.0.0.1]', '::ffff:7f00:1'],
    ['10.1.2.3', '10.1.2.3'],
    ['172.16.0.1', '172.16.0.1'],
    ['172.31.255.255', '172.31.255.255'],
    ['192.168.1.1', '192.168.1.1'],
    ['[fd12::1]', 'fd12::1'],
  ];
  const remote = [undefined, 'null', 'https://a.test', 'file:///x', 'http://192.168.1.1'];
  const local = ['http://127.0.0.1', 'https://x.localhost/page', 'http://[::1]:80'];
  for (const [written, judged] of hosts) {
    const url = `http://${written}/`;
    const reason = `Cross-origin navigation from remote origin to local/private host "${judged}" is blocked`;
    for (const opener of remote) assert.equal(reasonOf(url, opener), reason, `${url} ${opener}`);
    for (const opener of local) assert.equal(reasonOf(url, opener), undefined, `${url} ${opener}`);
  }
});

test('addresses next to the blocked ranges are allowed', () => {
  const hosts = [
    ...['100.100.100.201', '172.15.0.1', '172.32.0.1', '192.169.0.1', '11.0.0.1', '169.253.0.1'],
    ...['[fec0::1]', '[2d00:ec2::254]', 'notlocalhost', 'localhost.test'],
    ...['instance-data.test', '127.0.0.1.test', '[::1:0:0:1]'],
  ];
  for (const host of hosts) assert.equal(reasonOf(`https://${host}/`, 'null'), undefined, host);
});

test('a `blob:` document has the rights of the page that has made it', () => {
  assert.equal(reasonOf('blob:https://a.test/1', 'https://a.test'), undefined);
  for (const site of ['http://localhost', 'http://169.254.1.1', 'null', 'file://']) {
    assert.ok(reasonOf(`blob:${site}/1`, 'https://a.test'), site);
  }
});
