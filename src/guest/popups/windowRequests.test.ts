/*
 * Runs tables of inputs through the functions that sort a `window.open` call into popup or tab,
 * choose the popup's size and build its title. The rows share no state.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  formatPopupWindowTitle,
  isPopupWindowRequest,
  parsePopupWindowDimensions,
} from './windowRequests.ts';

const PAGE = 'https://a.test/';

test('a page gets a popup if it asks for a size, for a popup or for a blank window', () => {
  // A size or position with a number is tested before the word `popup`, so `popup=0,Left = 10`
  // still gets a popup, while `width=auto` has no digit and counts for nothing.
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

test('a popup’s size is kept within limits', () => {
  // A missing side gets its usual size and a given one is clamped: `width=100` becomes 360 by 680.
  // `innerWidth` must not be read as `width`.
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

test('a popup’s title begins with its page’s origin, whatever title the page sets', () => {
  // A foreign origin in the page's title stays behind the real one, and a prefix that is already
  // there isn't doubled.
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
