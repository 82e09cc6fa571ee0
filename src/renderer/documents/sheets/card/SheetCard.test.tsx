import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { SheetCells } from './SheetCard.tsx';

const cell = (text: string, columnSpan?: number) => {
  return {
    text,
    isNumber: /^₩?[\d,]+$/.test(text),
    isBold: false,
    background: undefined,
    ...(columnSpan && { columnSpan }),
  };
};

test.each([
  ['a merged title', ['합계', '', '', '', '', '₩14,165,000'].map((text) => cell(text))],
  ['a merged label beside the total', [cell('합계', 5), cell('₩14,165,000')]],
])('leaves room for the total of an estimate with six columns and %s', (_case, total) => {
  const rows = [
    [cell('아파트 견적', 6)],
    ['품명', '규격', '단위', '수량', '단가', '금액'].map((text) => cell(text)),
    ['시스템 에어컨', '4way', '대', '3', '₩245,000', '₩735,000'].map((text) => cell(text)),
    total,
  ];
  const markup = renderToStaticMarkup(<SheetCells rows={rows} />);
  const widths = [...markup.matchAll(/width:([\d.]+)%/g)].map(([, width]) => Number(width));
  expect(widths).toHaveLength(6);
  // In a card of the usual size, the total needs 80 of 320 pixels.
  expect(widths.at(-1)).toBeGreaterThan(25);
  expect(widths.reduce((sum, width) => sum + width)).toBeCloseTo(100);
});
