import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  formatPopupWindowTitle,
  isPopupWindowRequest,
  parsePopupWindowDimensions,
} from './windowRequests.ts';

const PAGE = 'https://a.test/';

test('a size or the word makes a popup, and a page may fill a blank window', () => {
  const cases: [features: string, url: string, isPopup: boolean][] = [
    ['width=500,height=600', PAGE, true],
    ['popup=0,Left = 10', PAGE, true],
    ['popup', PAGE, true],
    ['popup=yes', PAGE, true],
    ['popup=no', 'about:blank', false],
    ['innerWidth=500', PAGE, false],
    ['width=auto', PAGE, false],
    ['', PAGE, false],
    ['', '', true],
    ['', 'About:blank#x', true],
    ['noopener', '', false],
    ['noreferrer', 'about:blank', false],
  ];
  for (const [features, url, isPopup] of cases) {
    assert.equal(isPopupWindowRequest({ features, url }), isPopup, `${features} ${url}`);
  }
});

test('a popup is neither too small to be seen nor larger than a window', () => {
  const cases: [features: string, width: number, height: number][] = [
    ['width=500,height=600', 500, 600],
    ['width=100', 360, 680],
    ['WIDTH = 5000,height=5000', 1280, 960],
    ['innerWidth=500,left=10', 520, 680],
  ];
  for (const [features, width, height] of cases) {
    assert.deepEqual(parsePopupWindowDimensions(features), { width, height }, features);
  }
});

test('no page hides where it comes from behind its title', () => {
  const cases: [args: [url: string, title?: string, label?: string], title: string][] = [
    [[`${PAGE}page`], '[https://a.test]'],
    [[PAGE, ' Sign in '], '[https://a.test] Sign in'],
    [[PAGE, '[https://bank.test] Sign in'], '[https://a.test] [https://bank.test] Sign in'],
    [[PAGE, '[https://a.test] Sign in'], '[https://a.test] Sign in'],
    [[PAGE, '[https://a.test]'], '[https://a.test]'],
    [[PAGE, 'Sign in', 'Not secure'], 'Not secure [https://a.test] Sign in'],
    [['data:text/html,x', 'Sign in'], '[about:blank] Sign in'],
    [[''], '[about:blank]'],
  ];
  for (const [args, title] of cases) assert.equal(formatPopupWindowTitle(...args), title);
});
