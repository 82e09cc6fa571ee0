// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import type { Toast } from '../ui/index.ts';
import { openClickedExternalLinks } from './openExternalLink.ts';

const notices: Toast[] = [];
vi.mock('../ui/index.ts', () => ({ addToast: (toast: Toast) => notices.push(toast) }));
vi.mock('../locales/index.ts', () => ({ i18n: { t: (key: string) => key } }));
const invokeMain = vi.hoisted(() =>
  vi.fn(async (_channel: string, { url }: { url: string }) => ({ ok: url.startsWith('https:') })),
);
vi.mock('../bridge/index.ts', () => ({ hasDesktopBridge: () => true, invokeMain }));

test('shows an error if a clicked link can’t be opened', async () => {
  openClickedExternalLinks();
  document.body.innerHTML = `
    <a target="_blank" href="https://example.com"><b>Web</b></a>
    <a target="_blank" href="tel:021234567">Phone</a>
    <a href="#/home">Home</a>`;
  const click = async (selector: string) => {
    const event = new MouseEvent('click', { bubbles: true, cancelable: true });
    document.querySelector(selector)?.dispatchEvent(event);
    await Promise.resolve();
    // Otherwise, the window would open the link a second time.
    return event.defaultPrevented;
  };
  expect([await click('b'), await click('[href^="#"]')]).toEqual([true, false]);
  expect(invokeMain.mock.calls).toEqual([['link:open-external', { url: 'https://example.com' }]]);
  expect(notices).toEqual([]);
  await click('[href^="tel"]');
  await vi.waitFor(() => expect(notices).toMatchObject([{ type: 'error', message: 'common:linkNotOpened' }]));
});
