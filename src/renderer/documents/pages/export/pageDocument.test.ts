// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { MISSING_IMAGE } from '../editor/pictures/pagePictures.ts';
import { pageDocumentOf } from './pageDocument.ts';

vi.mock('../../../board/frames/pageStyles.ts', () => ({ pageStyles: async () => '' }));

test('counts the images that could not be loaded', async () => {
  const surface = document.createElement('div');
  document.body.append(surface);
  const addImage = (src: string, naturalWidth: number) => {
    const image = document.createElement('img');
    image.src = src;
    Object.defineProperties(image, { complete: { value: true }, naturalWidth: { value: naturalWidth } });
    surface.append(image);
  };
  addImage('data:image/png;base64,AAAA', 640);
  addImage('data:image/png;base64,BBBB', 0);
  addImage(MISSING_IMAGE, 1);
  surface.insertAdjacentHTML('beforeend', '<img class="ProseMirror-separator">');
  expect((await pageDocumentOf(surface, 'Offer')).missingImages).toBe(2);
});

test('waits for images within a line, which have no image element yet', async () => {
  const surface = document.createElement('div');
  surface.innerHTML = '<span data-loading-image></span>';
  document.body.append(surface);
  setTimeout(() => surface.replaceChildren('loaded'), 300);
  const { html, missingImages } = await pageDocumentOf(surface, 'Untitled');
  expect(html).toContain('loaded');
  expect(html).not.toContain('<h1');
  expect(missingImages).toBe(0);
});

test('repeats the header of a long table on every sheet, and fits tall photos on one', async () => {
  const surface = document.createElement('div');
  surface.className = 'bn-editor';
  const row = (tag: string, attributes = '') => `<tr><${tag}${attributes}>Oak</${tag}></tr>`;
  const tables = [row('th') + row('td'), row('th', ' rowspan="2"') + row('td'), row('td')];
  surface.innerHTML = `${tables.map((rows) => `<table><tbody>${rows}</tbody></table>`).join('')}<img class="bn-visual-media" src="data:,">`;
  const sizes = { complete: { value: true }, naturalWidth: { value: 500 }, naturalHeight: { value: 1000 } };
  Object.defineProperties(surface.querySelector('img'), sizes);
  document.body.append(surface);
  const { html } = await pageDocumentOf(surface, 'Offer');
  expect(html.match(/<thead>.*?<\/thead>/g)).toEqual([`<thead>${row('th')}</thead>`]);
  expect(html).toContain('max-width: 125mm');
});

test('leaves out the empty lines and the space at the end, which could need a sheet of their own', async () => {
  const surface = document.createElement('div');
  const block = (type: string) =>
    `<div class="bn-block-outer"><div class="bn-block-content" data-content-type="${type}" title="${type}"></div></div>`;
  const blocks = ['heading', 'paragraph', 'table', 'paragraph', 'paragraph'].map(block).join('');
  surface.innerHTML = `<div class="bn-editor"><div class="bn-block-group">${blocks}</div></div>`;
  document.body.append(surface);
  const { html } = await pageDocumentOf(surface, 'Offer');
  expect(html.match(/(?<=title=")\w+/g)).toEqual(['heading', 'paragraph', 'table']);
  expect(html.match(/(?<=title=")\w+(?=" style="padding-bottom: 0)/g)).toEqual(['table']);
});
