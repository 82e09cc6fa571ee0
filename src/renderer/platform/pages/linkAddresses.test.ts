// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { hideLinkAddresses } from './linkAddresses.ts';

test('a hovered link has no address to display, but still opens its page', () => {
  hideLinkAddresses();
  document.body.innerHTML = '<a href="#/project?id=a"><b>House</b></a><a href="https://example.com">Web</a>';
  const [inside, outside] = document.querySelectorAll('a');
  for (const link of [inside, outside]) link?.dispatchEvent(new MouseEvent('mouseover', { bubbles: true }));
  expect([inside?.hasAttribute('href'), outside?.hasAttribute('href')]).toEqual([false, true]);
  inside?.querySelector('b')?.click();
  expect(location.hash).toBe('#/project?id=a');

  inside?.setAttribute('href', '#/project?id=b');
  inside?.focus();
  inside?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  expect(location.hash).toBe('#/project?id=b');

  inside?.addEventListener('click', (event) => event.preventDefault());
  location.hash = '';
  inside?.click();
  expect(location.hash).toBe('');
});
