import { expect, test } from 'vitest';
import { withImagesBelowText } from './imagesBelowText.ts';

const text = { type: 'text', text: 'Sofa', styles: {} };
const image = (url: string) => ({ type: 'inlineImage', props: { url, name: 'sofa.png', previewWidth: 120 } });
const block = (id: string, url: string) => ({ id, type: 'image', props: { url, previewWidth: 120 } });

test('adds the images of texts and tables as blocks below them', () => {
  const rows = [{ cells: [[text], { type: 'tableCell', content: [image('tarvexbrd-asset:b')] }] }];
  const child = { type: 'paragraph', content: [text] };
  const [item, table, unnamed] = withImagesBelowText([
    { type: 'numberedListItem', content: [text, image('tarvexbrd-asset:a'), image('')], children: [child] },
    { type: 'table', content: { type: 'tableContent', rows } },
    { type: 'image', props: { url: 'tarvexbrd-asset:c' } },
  ]);
  expect(item?.children).toEqual([block('inline-image-1', 'tarvexbrd-asset:a'), { ...child, children: [] }]);
  expect(table?.children).toEqual([block('inline-image-2', 'tarvexbrd-asset:b')]);
  expect(unnamed?.id).toBe('image-3');
});
