import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type WebContents, WebContentsView } from 'electron';
import { startShell } from '../../../test/shell.ts';
import { buildScriptJailBootstrapCode } from './jailCode.ts';
import type { JailOutcome } from './jailMessages.ts';

const FACADE = `const call = (method) => (params) => services.callRpc(method, params);
var services;
(given) => ({ ...(services = given), ask: call('ask'), refuse: call('refuse'), fail: call('fail'),
  ignore: call('ignore') })`;

/** Plays the Hub page at the other end of the port, and the jail page's preload script. */
const HOST = `const { port1, port2 } = new MessageChannel();
port1.onmessage = ({ data: { type, id, method, params } }) => {
  if (method === 'ignore') return;
  const result = { type: type + '-result', id, ok: method === 'ask', value: params };
  port1.postMessage(null);
  port1.postMessage({ ...result, type: 'other', value: 'of another type' });
  port1.postMessage({ ...result, id: id + 9, value: 'for a call that nobody has made' });
  port1.postMessage(method === 'refuse' ? { ...result, error: { message: 'No.' } } : result);
};
addEventListener('message', function listen({ data }) {
  if (data.type !== 'vmr-script-jail-ready') return;
  removeEventListener('message', listen);
  postMessage({ type: 'vmr-script-jail-port' }, '*');
  postMessage({ type: 'vmr-script-jail-port' }, '*', [port2]);
});`;

let stop: () => Promise<void>;
let page: WebContents;
before(async () => {
  ({ stop } = await startShell());
  page = new WebContentsView().webContents;
  await page.loadURL('about:blank');
});
after(() => stop());

const run = (modelScript: string, pageFacadeBundle = FACADE): Promise<JailOutcome> => {
  const code = buildScriptJailBootstrapCode({ pageFacadeBundle, modelScript });
  return page.executeJavaScript(`(() => {\n${HOST}\nreturn ${code};\n})()`);
};

const NO_JSON = 'script return value is not JSON-serializable';

test('a jailed script returns its value as JSON would represent it', async () => {
  const values: [script: string, ...value: unknown[]][] = [
    ['return (await page.ask(41)) + 1', 42],
    ['return Promise.all([page.ask(1), page.ask(2)]) // said last', [1, 2]],
    ['return { day: new Date(0), gone() {} }', { day: '1970-01-01T00:00:00.000Z' }],
    ['return null', null],
    ['console.log(Object.create(null), Symbol(), null); return 1', 1],
    [
      'return [typeof document, this === undefined, console === self.console]',
      ['undefined', true, true],
    ],
    ['page.refuse(); return "x".repeat(1024 * 1024 - 2)', 'x'.repeat(1024 * 1024 - 2)],
    ['return'],
    [''],
  ];
  for (const [script, ...value] of values) {
    const expected = value.length > 0 ? { ok: true, value: value[0] } : { ok: true };
    assert.deepEqual(await run(script), expected, script);
  }
});

test('a jailed script that fails reports the reason', async () => {
  const failures: [script: string, errorCode: string, errorMessage: string | RegExp][] = [
    ['throw new Error("Oh")', 'RUNTIME_ERROR', 'Oh'],
    ['throw "Oh"', 'RUNTIME_ERROR', 'Oh'],
    ['throw {}', 'RUNTIME_ERROR', 'Script execution failed'],
    ['throw "é".repeat(10000)', 'RUNTIME_ERROR', 'é'.repeat(4096)],
    ['undeclared = 1', 'RUNTIME_ERROR', 'undeclared is not defined'],
    ['await page.refuse()', 'RUNTIME_ERROR', 'No.'],
    ['await page.fail()', 'RUNTIME_ERROR', 'RPC call failed'],
    ['await page.callRpc("")', 'RUNTIME_ERROR', 'callRpc: method must be a non-empty string'],
    ['await page.ask(() => 1)', 'RUNTIME_ERROR', /could not be cloned/],
    [
      'setTimeout(() => { throw new Error("Late") }); await new Promise(() => {})',
      'RUNTIME_ERROR',
      /Late/,
    ],
    ['} {', 'SYNTAX_ERROR', /^Unexpected token/],
    ['return () => 1', 'SERIALIZATION_ERROR', `${NO_JSON}: ${NO_JSON}`],
    [
      'let deep = 0; for (let i = 0; i < 1000; i++) deep = [deep]; return deep',
      'SERIALIZATION_ERROR',
      /deep/,
    ],
    [
      'let deep = 0; for (let i = 0; i < 1e6; i++) deep = [deep]; return deep',
      'SERIALIZATION_ERROR',
      /^script/,
    ],
    [
      'for (let i = 0; i < 10_000; i++) page.ignore(); await page.ask()',
      'RUNTIME_ERROR',
      'callRpc: too many or too long calls are open',
    ],
    ...[
      '"x".repeat(5e7)',
      '{ a: [new Map([[1, new Uint8Array(5e7)]])] }',
      'new Uint8Array(new ArrayBuffer(5e7), 0, 1)',
      '1n << 200_000_000n',
      'Array(1e6).fill(0)',
      'await createImageBitmap(new ImageData(4000, 4000))',
      'new Blob([new Uint8Array(5e7)])',
      'new VideoFrame(new Uint8Array(4), { format: "RGBA", codedWidth: 1, codedHeight: 1, timestamp: 0 })',
      'Object.assign(new Error(), { stack: "x".repeat(5e7) })',
    ].map((params): [string, string, RegExp] => [
      `await page.ask(${params})`,
      'RUNTIME_ERROR',
      /too long/,
    ]),
    ['new Worker("data:,")', 'RUNTIME_ERROR', 'Worker is not defined'],
    ['new OffscreenCanvas(1, 1)', 'RUNTIME_ERROR', 'OffscreenCanvas is not defined'],
    ['fetch("data:,")', 'RUNTIME_ERROR', 'fetch is not defined'],
    ['new XMLHttpRequest()', 'RUNTIME_ERROR', 'XMLHttpRequest is not defined'],
    ['new BroadcastChannel("a")', 'RUNTIME_ERROR', 'BroadcastChannel is not defined'],
    ['return page.self = page', 'SERIALIZATION_ERROR', RegExp(`^${NO_JSON}: Converting circular`)],
    [
      'return "x".repeat(1024 * 1024 - 1)',
      'SERIALIZATION_ERROR',
      'Script return value exceeded maximum size (1048576 bytes)',
    ],
  ];
  for (const [script, errorCode, errorMessage] of failures) {
    const outcome = await run(script);
    assert.ok(!outcome.ok, script);
    assert.equal(outcome.errorCode, errorCode, script);
    if (typeof errorMessage === 'string') assert.equal(outcome.errorMessage, errorMessage);
    else assert.match(outcome.errorMessage, errorMessage);
  }
});

test('a facade bundle that creates no page object is reported as such', async () => {
  const bundles: [bundle: string, errorMessage: string][] = [
    ['({})', 'pageFacadeBundle must evaluate to a createPageFacade function'],
    ['() => null', 'createPageFacade({callRpc}) must return a valid page facade'],
    ['async () => { throw new Error("Oh") }', 'Oh'],
    ['throw 0', 'Failed to initialize pageFacadeBundle'],
  ];
  for (const [bundle, errorMessage] of bundles) {
    const outcome = await run('', bundle);
    assert.deepEqual(outcome, { ok: false, errorCode: 'FACADE_ERROR', errorMessage }, bundle);
  }
});

test("a script that forges the worker's message is held to the same limits", async () => {
  const outcomes: [message: string, outcome: JailOutcome][] = [
    ['5', { ok: false, errorCode: 'RUNTIME_ERROR', errorMessage: 'Invalid Worker outcome' }],
    [
      '{ ok: 1 }',
      { ok: false, errorCode: 'RUNTIME_ERROR', errorMessage: 'Script execution failed' },
    ],
    [
      '{ ok: true, value: 1n }',
      {
        ok: false,
        errorCode: 'SERIALIZATION_ERROR',
        errorMessage: 'Script return value is not JSON-serializable',
      },
    ],
    [
      '{ errorCode: "ANY", errorMessage: "x".repeat(5000) }',
      { ok: false, errorCode: 'ANY', errorMessage: 'x'.repeat(4096) },
    ],
  ];
  for (const [message, outcome] of outcomes) {
    assert.deepEqual(await run(`postMessage(${message}); for (;;);`), outcome, message);
  }
});
