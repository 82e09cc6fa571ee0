/*
 * Checks the card lines that `excerptOf` makes from small hand-written blocks, comparing whole
 * lines or just their words or kinds. Every case relies on document order.
 */
import { expect, test } from 'vitest';
import { excerptOf } from './pageExcerpt.ts';

// 2 × 350,000 − 100,000 gives 600,000, and VAT of 10% makes it 660,000. The discount has no
// quantity but still counts once, while "Kitchen" has no price and so shows no amount.
test('shows the total of an estimate and the amounts of its items', () => {
  const items = [
    { d: 'Kitchen', q: '', u: '', p: '' },
    { d: 'Oak door', q: '2', u: '', p: '350000' },
    { d: 'Discount', q: '', u: '', p: '-100000' },
  ];
  const data = JSON.stringify({ items, vat: true });
  expect(excerptOf([{ type: 'estimate', props: { data } }])).toEqual([
    { kind: 'estimate', words: '₩660,000' },
    { kind: 'item', words: 'Kitchen' },
    { kind: 'item', words: 'Oak door · ₩700,000' },
    { kind: 'item', words: 'Discount · -₩100,000' },
  ]);
  const [total] = excerptOf([{ type: 'estimate', props: { data: JSON.stringify({ items, vat: false }) } }]);
  expect(total).toEqual({ kind: 'estimate', words: '₩600,000', isWithoutVat: true });
  // An estimate that nobody has filled in still gets a line, with empty words.
  expect(excerptOf([{ type: 'estimate' }])).toEqual([{ kind: 'estimate', words: '' }]);
});

test('leaves out the lines below a foldable item, which the author may have hidden from clients', () => {
  const text = (words: string) => [{ type: 'text', text: words }];
  const child = { type: 'paragraph', content: text('Cost 7,400,000') };
  // Both parents share the same child, so its single appearance must come from the bullet item.
  const blocks = ['toggleListItem', 'bulletListItem'].map((type) => ({ type, content: text(type), children: [child] }));
  expect(excerptOf(blocks).map(({ words }) => words)).toEqual(['toggleListItem', 'bulletListItem', 'Cost 7,400,000']);
});

test('shows which items of a checklist are done', () => {
  const items = [true, false].map((checked) => ({
    type: 'checkListItem',
    props: { checked },
    content: [{ type: 'text', text: 'Order tiles' }],
  }));
  expect(excerptOf(items).map(({ kind }) => kind)).toEqual(['checked', 'check']);
});

test('numbers the items of a list as the page does', () => {
  const item = (words: string, more: object = {}) => ({
    type: 'numberedListItem',
    content: [{ type: 'text', text: words }],
    ...more,
  });
  // Nested items count separately, so "Price" continues from 3 to 4. The divider adds no line but
  // resets the count, so "Signature" starts again at 1.
  const blocks = [
    item('Term', { props: { start: 3 }, children: [item('Start')] }),
    item('Price'),
    { type: 'divider' },
    item('Signature'),
  ];
  expect(excerptOf(blocks).map(({ words }) => words)).toEqual(['3. Term', '1. Start', '4. Price', '1. Signature']);
});
