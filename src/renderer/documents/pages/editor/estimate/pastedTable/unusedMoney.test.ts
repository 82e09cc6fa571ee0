/*
 * Builds random one-item quotes as copied cells, gives the columns random roles, and compares two
 * results for the same table. `readRows` yields the item whose sum is checked against quantity
 * times price plus the charge, while `listUnusedColumns` and `listPricesInTexts` must report
 * something exactly when that sum differs. All draws share one generator, so an added or moved
 * draw changes the later quotes.
 */
import { expect, test } from 'vitest';
import { pickFrom, seededRandom } from '../../../../../../../tests/support/seededRandom.ts';
import { sumOf } from './pasteRows.ts';
import { type ColumnRole, readRows } from './tableItems.ts';
import { listPricesInTexts, listUnusedColumns } from './unusedMoney.ts';

const SIZES = [
  'W3600',
  '1600 아크릴',
  '600×600',
  'W1,200×D600×H2,400',
  '1200',
  '1,200mm',
  '12,000BTU',
  '9.5T 2겹',
  'AB-12500',
] as const;
/**
 * Even the remark with 100,000원 must not be reported, since it costs nothing more.
 */
const REMARKS = [
  '',
  '화이트',
  '2주 소요',
  '2026-12-31 입고',
  '010-1234-5678',
  'No. 20261231',
  '100,000원 이상 무료 배송',
  '모델 76300',
] as const;
const CHARGES = [
  '사다리차 # 별도',
  '철거비 +#',
  '배송비 # 착불',
  '레일 추가 (#)',
  '운반비#',
  '전동 (+#원)',
  '+#',
  '설치비 ₩#',
  'delivery #',
] as const;

test('names each charge that the sum lacks, whatever its column is and the user chooses, but no sizes and remarks', () => {
  const random = seededRandom('charges');
  const won = (amount: number) => amount.toLocaleString('en-US');
  const results = { complete: 0, named: 0 };
  for (let run = 0; run < 1_500; run += 1) {
    const place = pickFrom(['규격', '비고', '노무비', '옵션', '설치', ''] as const, random);
    const hasOwnColumn = !['규격', '비고', ''].includes(place);
    const titles = [
      '품목',
      '규격',
      '수량',
      '단가',
      ...(hasOwnColumn ? [place] : []),
      ...(random() < 0.4 ? ['금액'] : []),
      '비고',
    ];
    const [quantity, price] = [1 + Math.floor(random() * 9), (1 + Math.floor(random() * 200)) * 10_000];
    // No price of an item ends with these digits, so nothing else explains the charge.
    const charge = place ? Math.floor(random() * 40) * 10_000 + 13_000 : 0;
    // 금액 leaves out the charge: 3 pieces at 50,000 give 150,000, so a charge of 53,000 must be
    // added or named.
    const cells: Record<string, string> = {
      품목: '붙박이장',
      규격: pickFrom(SIZES, random),
      수량: String(quantity),
      단가: won(price),
      금액: won(quantity * price),
      비고: pickFrom(REMARKS, random),
    };
    // With 53,000, "철거비 +#" is appended to the size or remark as "철거비 +53,000".
    if (hasOwnColumn) cells[place] = won(charge);
    else if (place) cells[place] += ` ${pickFrom(CHARGES, random).replace('#', won(charge))}`;
    const known: Record<string, ColumnRole> = { 품목: 'd', 수량: 'q', 금액: 'a' };
    const roles = titles.map((title): ColumnRole => {
      if (title === '단가') return place && random() < 0.1 ? 'none' : 'p';
      return (
        known[title] ??
        pickFrom(title === place ? (['none', 'd', 'a', 'extra'] as const) : (['none', 'd'] as const), random)
      );
    });
    // The null stands for the heading line and keeps the items at the same indexes as the lines.
    const lines = [titles, titles.map((title) => cells[title] ?? '')];
    const item = readRows(lines, roles, 1)[1]?.item;
    const columns = listUnusedColumns(lines, roles, [null, item], 1);
    const missing = [...columns.map(({ title }) => title), ...listPricesInTexts(lines, roles, [null, item])];
    const isComplete = item !== undefined && sumOf([item]) === quantity * price + charge;
    // Fails both for a missed charge and for a false report in a complete quote.
    expect(missing.length === 0, `${roles}\n${lines.join('\n')}\n${missing}`).toBe(isComplete);
    results[isComplete ? 'complete' : 'named'] += 1;
  }
  // Without this minimum, the loop could pass while testing almost only one outcome.
  expect(Math.min(results.complete, results.named), 'both kinds of quotes').toBeGreaterThan(300);
});
