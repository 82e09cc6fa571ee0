/**
 * Takes screenshots of pages for developers: `npx node scripts/screens.ts <folder> [address …]`. An address is the part
 * after the program's own address, for example "?mode=kit", "#/home" or "splash.html". Each page is shown in both
 * themes, both languages and all sizes (or only in `--size 520x200`). A mock replaces the bridge to the main process;
 * `--answers <file.json>` sets its answers by channel.
 */
import { mkdir, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { type BrowserContext, chromium } from 'playwright-core';
import { build, preview } from 'vite';

const SIZES = [
  { width: 1400, height: 900 },
  { width: 1000, height: 600 },
];
const USER = { id: '0f3a2c1e-5b7d-4c2a-9e8f-1a2b3c4d5e6f', email: 'haneul@example.com' };
const ANSWERS = {
  'auth:get-session': { ok: true, session: null, user: USER, reauthRequired: null, sessionIncarnation: 1 },
  'auth:get-display-name': { ok: true, displayName: '김하늘' },
  'supabase:get-config': { ok: true, url: '', anonKey: '' },
  'app:get-startup-navigation': { ok: true, navigationGeneration: 1 },
  'app:renderer-ui-ready': { ok: true, revealed: true },
  'app:startup-mark': { ok: true },
  'window-set-theme': { ok: true },
  'window:set-language': null,
  'log:renderer-error': { ok: true },
};

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { answers: { type: 'string' }, size: { type: 'string' } },
});
const [folder, ...addresses] = positionals;
if (!folder)
  throw new Error('The folder for the screenshots is missing: npx node scripts/screens.ts <folder> [address …]');
const answers = { ...ANSWERS, ...(values.answers && JSON.parse(await readFile(values.answers, 'utf8'))) };
const [width = 0, height = 0] = values.size?.split('x').map(Number) ?? [];
const sizes = values.size ? [{ width, height }] : SIZES;

// The gallery of controls exists only in development builds.
process.env.NODE_ENV = 'development';
const configFile = resolve(import.meta.dirname, '../vite.config.ts');
const outDir = await mkdtemp(join(tmpdir(), 'tarvexbrd-screens-'));
await build({ configFile, logLevel: 'warn', build: { outDir, emptyOutDir: true, minify: false } });
const server = await preview({ configFile, build: { outDir }, preview: { port: 0, strictPort: false } });
const browser = await chromium.launch({ executablePath: process.env.TARVEXBRD_BROWSER ?? '/usr/bin/chromium' });
try {
  await mkdir(folder, { recursive: true });
  for (const theme of ['dark', 'light'] as const) {
    for (const language of ['ko', 'en']) {
      const context = await browser.newContext({ locale: language, colorScheme: theme });
      await context.addInitScript(installMockBridge, answers);
      for (const address of addresses.length > 0 ? addresses : ['#/home']) {
        for (const viewport of sizes) await takePicture(context, address, viewport, `${theme}-${language}`);
      }
      await context.close();
    }
  }
} finally {
  await browser.close();
  await server.close();
  await rm(outDir, { recursive: true });
}

async function takePicture(
  context: BrowserContext,
  address: string,
  viewport: { width: number; height: number },
  kind: string,
): Promise<void> {
  const page = await context.newPage();
  page.on('pageerror', (error) => console.error(`${address}: ${error.message}`));
  page.on('console', (message) => message.type() === 'error' && console.error(`${address}: ${message.text()}`));
  await page.setViewportSize(viewport);
  await page.goto(`${server.resolvedUrls?.local[0]}${address}`, { waitUntil: 'networkidle' });
  await page.evaluate(async () => void (await document.fonts.load('13px "Pretendard Variable"')));
  const name = address.replace(/[^a-z0-9]+/gi, '-').replace(/^-|-$/g, '') || 'start';
  const path = join(folder ?? '', `${name}-${kind}-${viewport.width}.png`);
  await page.screenshot({ path });
  await page.close();
  console.log(path);
}

/** Installs the mock bridge. Runs in the page, before the page's own scripts. */
function installMockBridge(answers: Record<string, unknown>): void {
  const off = () => {};
  Object.assign(globalThis, {
    tarvexbrdBridge: {
      flags: {},
      invoke: async (channel: string) => {
        if (channel in answers) return structuredClone(answers[channel]);
        throw new Error('channel_unavailable');
      },
      send: off,
      sendSync: () => ({ success: false }),
      on: () => off,
      once: () => off,
      getPathForFile: () => '',
    },
  });
}
