import assert from 'node:assert/strict';
import { test } from 'node:test';
import { extractComparableOrigin } from './comparableOrigins.ts';

test('a document’s address is used for a missing origin, but not for an opaque one', () => {
  const cases: [securityOrigin: string, url: string, comparable: string][] = [
    [' https://A.test:443/x ', '', 'https://a.test'],
    ['', 'blob:https://a.test:8443/1', 'https://a.test:8443'],
    ['null', 'https://a.test/', ''],
    ['://', 'https://a.test/', ''],
    ['about:blank', 'https://a.test/', ''],
    ['FILE://', '', 'file://'],
    ['', 'file:///etc/hosts', 'file://'],
    ['', 'data:,x', ''],
  ];
  for (const [securityOrigin, url, comparable] of cases) {
    assert.equal(extractComparableOrigin(securityOrigin, url), comparable, securityOrigin + url);
  }
});
