// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { xmlOf } from './captureViewport.ts';

test('draws text that was copied from a presentation or a PDF', () => {
  const element = document.createElementNS('http://www.w3.org/1999/xhtml', 'p');
  element.textContent = 'Oak\v floor <2\ufffem>\n😀';
  const parsed = new DOMParser().parseFromString(xmlOf(element), 'application/xml');
  expect(parsed.documentElement.textContent).toBe('Oak floor <2m>\n😀');
});
