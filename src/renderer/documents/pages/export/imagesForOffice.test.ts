import { expect, test } from 'vitest';
import { withImageIds } from './imagesForOffice.ts';

const text = { type: 'text', text: 'Sofa', styles: {} };
const inline = (url: string, id?: string) => ({ type: 'inlineImage', props: { url, ...(id && { id }) } });

test('gives all images an id, also those in texts and tables', () => {
  const [a, b, c] = ['a', 'b', 'c'].map((name) => `tarvexbrd-asset:${name}`) as [string, string, string];
  const rows = [{ cells: [[text], { type: 'tableCell', content: [inline(b)] }] }];
  const { blocks, images } = withImageIds([
    { type: 'numberedListItem', content: [text, inline(a), inline('')] },
    { type: 'table', content: { type: 'tableContent', rows } },
    { type: 'image', props: { url: c } },
  ]);
  expect(images).toEqual([
    { id: 'inline-image-1', url: a, isInline: true },
    { id: 'inline-image-2', url: b, isInline: true },
    { id: 'image-3', url: c, isInline: false },
  ]);
  expect(blocks[0]?.content).toEqual([text, inline(a, 'inline-image-1'), inline('')]);
  expect(blocks[1]?.content).toMatchObject({ rows: [{ cells: [[text], { content: [inline(b, 'inline-image-2')] }] }] });
  expect(blocks[2]?.id).toBe('image-3');
});
