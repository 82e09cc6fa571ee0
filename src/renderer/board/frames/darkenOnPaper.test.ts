// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { darkenOnPaper } from './darkenOnPaper.ts';

test('prints white texts and strokes dark, except on photos and shapes', () => {
  const text = (left: number, color: string) =>
    `<div data-item data-look="bare"><p data-node-content data-left="${left}" style="color: ${color}">a</p></div>`;
  const stroke = (left: number) => `<path data-left="${left}" style="stroke: rgb(255, 255, 255)"></path>`;
  const shown = document.createElement('div');
  // The image in it could not be loaded.
  shown.innerHTML = `<div data-item data-left="100"><img alt=""></div>
    ${text(0, 'rgb(255, 255, 255)')}${text(100, 'rgb(255, 255, 255)')}${text(0, 'rgb(70, 90, 255)')}
    <div data-strokes><svg>${stroke(0)}${stroke(100)}</svg></div>`;
  const copy = shown.cloneNode(true) as HTMLElement;
  // The page is printed in the light theme, where texts without a color of their own are dark.
  for (const words of copy.querySelectorAll('p')) words.style.color = '';
  document.body.append(shown);
  for (const element of shown.querySelectorAll<HTMLElement>('[data-left]'))
    element.getBoundingClientRect = () => new DOMRect(Number(element.dataset.left), 0, 50, 50);
  darkenOnPaper(shown, copy);
  const ink = 'var(--sorn-ink)';
  expect([...copy.querySelectorAll('p')].map(({ style }) => style.color)).toEqual([ink, 'rgb(255, 255, 255)', '']);
  expect([...copy.querySelectorAll('path')].map(({ style }) => style.stroke === ink)).toEqual([true, false]);
});
