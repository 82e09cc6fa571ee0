/** Estimates as interior design studios have them in their spreadsheets, with the total before VAT. */
import { expect, test } from 'vitest';
import { computeEstimateTotals } from '../../../../../../shared/pages/estimateAmounts.ts';
import { createEstimateData } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { pasteEstimateCells } from './pasteEstimateCells.ts';

// Pastes tables written as text into a new estimate and checks what the estimate adds up to
// afterwards. A case consists of its name, the expected subtotal in won and the table, with a line
// for each row and "|" between the cells. The expected number leaves out VAT even where the table
// ends with a total that includes it: the first case expects 1,008,000 + 750,000 + 2,220,000 +
// 720,000 = 4,698,000, not 5,167,800. The cases share no state, so their order doesn't matter and
// new ones can be added anywhere.
test.each<[string, number, string]>([
  [
    'sections with subtotals, VAT and remarks',
    4_698_000,
    `품명|규격|단위|수량|단가|금액|비고
    1. 철거공사||||||
    기존 마감재 철거|바닥/벽|㎡|84|12,000|1,008,000|
    폐기물 처리|1톤|대|3|250,000|750,000|반출 포함
    소계|||||1,758,000|
    2. 목공사||||||
    석고보드|9.5T 2겹|㎡|120|18,500|2,220,000|
    문틀 교체||개소|4|180,000|720,000|
    소계|||||2,940,000|
    공급가액|||||4,698,000|
    부가세(10%)|||||469,800|
    합계|||||5,167,800|`,
  ],
  [
    'overheads in percent and a rounded total',
    1_780_000,
    `공종|수량|단위|단가|금액
    도배|60|㎡|9,000|540,000
    장판|45|㎡|22,000|990,000
    직접공사비 계||||1,530,000
    일반관리비|6|%||91,800
    이윤|10|%||162,180
    공사비 합계||||1,783,980
    만원 이하 절사||||3,980
    최종 견적금액||||1,780,000`,
  ],
  [
    'a rounded total that is named like a discount',
    2_960_000,
    `품명|수량|단가|금액
    도배|33|41,000|1,353,000
    바닥|23|70,000|1,610,000
    합계|||2,963,000
    절사금액|||2,960,000
    부가세|||296,000
    총액|||3,256,000`,
  ],
  [
    'units in the numbers, a discount and a deposit',
    3_881_700,
    `Item|Qty|Unit price|Amount
    Oak flooring|45 m²|₩65,000|₩2,925,000
    Skirting|38 m|₩9,500|₩361,000
    Installation|1 lot|₩800,000|₩800,000
    Subtotal|||₩4,086,000
    Discount (5%)|||(₩204,300)
    Total|||₩3,881,700
    VAT 10%|||₩388,170
    Grand total|||₩4,269,870
    Deposit (30%)|||₩1,280,961`,
  ],
  [
    'merged headings for material, labor and expenses',
    1_300_000,
    `품명|규격|단위|수량|재료비||노무비||경비||합계||비고
    ||||단가|금액|단가|금액|단가|금액|단가|금액|
    벽체 철거|조적|㎡|20|0|0|25,000|500,000|2,500|50,000|27,500|550,000|
    석고보드|9.5T|㎡|50|6,000|300,000|9,000|450,000|0|0|15,000|750,000|
    합계|||||300,000||950,000||50,000||1,300,000|`,
  ],
  [
    'empty columns',
    3_250_000,
    `품명||수량|단위||단가||금액
    붙박이장||3|자||150,000||450,000
    싱크대||1|식||2,800,000||2,800,000
    합계|||||||3,250,000`,
  ],
  [
    'a summary with overheads above the details',
    5_167_800,
    `품명|수량|단위|단가|금액
    1. 철거공사|1|식|1,758,000|1,758,000
    2. 목공사|1|식|2,940,000|2,940,000
    직접공사비||||4,698,000
    이윤 10%||||469,800
    합계||||5,167,800
    1. 철거공사||||
    마감재 철거|84|㎡|12,000|1,008,000
    폐기물 처리|3|대|250,000|750,000
    2. 목공사||||
    석고보드|120|㎡|18,500|2,220,000
    문틀 교체|4|개소|180,000|720,000`,
  ],
  [
    'section titles with sums',
    2_200_000,
    `Description|Qty|Unit|Rate|Amount
    Kitchen||||1,400,000
    Cabinets|2|ea|500,000|1,000,000
    Sink|1|ea|400,000|400,000
    Bathroom||||800,000
    Tiles|20|m2|40,000|800,000
    Total (excl. VAT)||||2,200,000`,
  ],
  [
    'discounts in percent',
    3_150_000,
    `품명|수량|단가|할인율|금액
    소파|1|2,000,000|10%|1,800,000
    의자|6|250,000|10%|1,350,000
    합계||||3,150,000`,
  ],
  [
    'amounts without unit prices',
    1_500_000,
    `Item|Qty|Amount
    Wallpaper|60|540,000
    Flooring|48|960,000
    Total||1,500,000`,
  ],
  [
    'totals right beside their names',
    800_000,
    `Item|Qty|Unit|Unit price|Amount
    Wallpaper|10|m2|50,000|500,000
    Flooring|10|m2|30,000|300,000
    Subtotal|₩800,000
    VAT 10%|₩80,000
    Total|₩880,000`,
  ],
  [
    'sums without a name',
    1_250_000,
    `Living room|
    Wallpaper|500,000
    Flooring|300,000
    |800,000
    Bedroom|
    Wallpaper|450,000
    Installation|50,000
    Discount|50,000
    |450,000
    |1,250,000`,
  ],
  [
    'lump sums that are 10% of the one above, or the same',
    7_000_000,
    `Item|Amount
    Kitchen|
    Cabinets|5,000,000
    Sink|500,000
    Tap|300,000
    Subtotal|5,800,000
    Bathroom|
    Tub|600,000
    Shower|600,000
    Subtotal|1,200,000
    Total|7,000,000`,
  ],
  [
    'gaps between the letters of names',
    1_050_000,
    `품 명|수 량|단 가|금 액
    도배|10|100,000|1,000,000
    장판|1|100,000|100,000
    D.C|||50,000
    총 금 액|||1,050,000
    V.A.T|||105,000
    합 계|||1,155,000`,
  ],
  [
    'quantities below an unknown name',
    3_100_000,
    `공종|M/D|단가|견적금액
    목공|10|250,000|2,500,000
    도장|3|200,000|600,000
    합계|||3,100,000`,
  ],
  [
    'a percentage of another sum',
    1_545_000,
    `품명|수량|단위|단가|금액
    도배|10|㎡|100,000|1,000,000
    장판|10|㎡|50,000|500,000
    잡자재비|3|%|1,500,000|45,000`,
  ],
  [
    'costs of material and labor, but no quantities',
    1_800_000,
    `공종|재료비|노무비|계
    도배|1,000,000|200,000|1,200,000
    장판|500,000|100,000|600,000
    합계|1,500,000|300,000|1,800,000`,
  ],
  [
    'free, optional and uncounted items',
    1_000_000,
    `품명|수량|단위|단가|금액
    도배|10|㎡|100,000|1,000,000
    입주 청소|1|식|300,000|서비스
    에어컨|1|대|500,000|별도
    석고보드||㎡|18,500|0
    커튼|1|식|200,000|0`,
  ],
  [
    'rough prices in units of 10,000 won',
    33_000_000,
    `구분|내용|금액(만원)
    철거|전체 철거|300
    목공|천장/문/몰딩|3,000
    합계||3,300`,
  ],
  [
    'two rooms that cost the same',
    2_000_000,
    `가구|수량|단가|금액
    소파|1|1,000,000|1,000,000
    합계|||1,000,000
    조명|수량|단가|금액
    펜던트|2|500,000|1,000,000
    합계|||1,000,000`,
  ],
  [
    'a total with the sum of the quantities',
    1_450_000,
    `Artikel|Menge|Preis|Betrag
    Tür|2|350,000|700,000
    Griff|15|50,000|750,000
    Gesamt|17||1,450,000`,
  ],
  [
    'an amount to pay behind the discount',
    2_120_000,
    `품명|수량|단가|금액|할인|결제금액
    소파|2|900,000|1,800,000|10%|1,620,000
    의자|1|500,000|500,000||500,000`,
  ],
  [
    'remarks behind an empty column of discounts',
    3_500_000,
    `품명|수량|단가|금액|할인|비고
    소파|1|2,000,000|2,000,000||전시품
    의자|6|250,000|1,500,000||
    합계|||3,500,000||`,
  ],
  [
    'lump sums with a dash or a word as their quantity',
    900_000,
    `품명|수량|단위|단가|금액
    도배|1|식|600,000|600,000
    운반비|-|-|200,000|200,000
    청소|일식||100,000|100,000
    합계||||900,000`,
  ],
  [
    'remarks about VAT',
    2_200_000,
    `도배 (부가세 별도)|1,500,000
    장판 (VAT 별도)|700,000
    합계 (부가세 별도)|2,200,000`,
  ],
  [
    'remarks about VAT on items of the same price and on a discount',
    1_700_000,
    `의자 (부가세 별도)|500,000
    책상 (부가세 별도)|500,000
    도배 (부가세 별도)|1,000,000
    할인 (부가세 별도)|300,000`,
  ],
  [
    'deposits and balances',
    1_500_000,
    `품명|수량|단가|금액|입금액|잔액
    소파|1|1,000,000|1,000,000|300,000|700,000
    의자|1|500,000|500,000|100,000|400,000`,
  ],
  [
    'a discount of more than half',
    300_000,
    `품명|수량|단가|금액
    문|2|350,000|700,000
    합계|||700,000
    할인|||400,000
    최종금액|||300,000`,
  ],
  [
    'amounts in words',
    26_205_000,
    `철거|2천5백만원
    도배|120만5천원
    장판|50만
    할인|-50만원`,
  ],
  [
    'amounts of other programs',
    160_000,
    `도배|2|50,000 won|100,000 won
    장판|2\u200b|２０,０００|KRW 40,000.-
    조명|1|\\20,000|\\20,000`,
  ],
  [
    'points between thousands',
    2_125_000,
    `Tür|1.400.000|1
    Fliesen|58.000|12,5`,
  ],
  [
    'the phases of a design',
    12_000_000,
    `단계|기간|비율|금액
    기본설계|2주|30%|3,600,000
    실시설계|4주|50%|6,000,000
    감리|8주|20%|2,400,000
    합계|14주|100%|12,000,000`,
  ],
  [
    'a direct cost that the total includes',
    12_000_000,
    `구분|금액
    직접공사비|10,000,000
    일반관리비|1,000,000
    이윤|1,000,000
    공급가액|12,000,000
    부가세|1,200,000
    합계|13,200,000`,
  ],
  [
    'units in the quantities of a list without a header',
    1_080_000,
    `욕실 타일|12㎡|45,000원
    도배|60㎡|9,000원
    합계||1,080,000원`,
  ],
  [
    'the height of the room above the prices',
    1_500_000,
    `천장고|2,400
    도배|1,500,000`,
  ],
])('the total of a pasted estimate with %s is correct', (_name, total, table) => {
  // The rows of a template literal begin with the indentation of the code, which would otherwise
  // become part of the first cell. Empty cells stay, because `trim` removes no "|": "|800,000"
  // becomes an empty name and an amount. Rows aren't filled up to the width of the heading either,
  // so "Subtotal|₩800,000" has two cells below a heading with five, and the paste has to cope with
  // that.
  const lines = table.split('\n').map((line) => line.trim().split('|'));
  // Each case creates its own estimate, so that rows of an earlier one can't be part of the sum.
  // The paste begins at the description of the first row, as if the user had put the cursor there.
  // Only three parts of the result are checked, so a case says nothing about the notes or the
  // corrections that the paste reports.
  const { data, differentTotal, skippedCells } = pasteEstimateCells(
    createEstimateData(),
    { row: 0, field: 'd' },
    lines,
  );
  // The subtotal is calculated again from the items, not read from the table, so a row with a sum
  // that was taken for an item would make it too high. With the two rooms that cost the same,
  // 1,000,000 + 2 × 500,000 is 2,000,000, but both sums as items would make it 4,000,000. A
  // discount without a minus in the table must be subtracted, too: 700,000 − 400,000 is 300,000,
  // not 1,100,000.
  expect(computeEstimateTotals(data.items).subtotal).toBe(total);
  // The toast warns about a different total unless this is null, so a correct subtotal alone isn't
  // enough. Tables with several totals are the hard ones: 1,530,000 + 91,800 + 162,180 is
  // 1,783,980, and after the 3,980 that are cut off it is 1,780,000. Both totals are in the table,
  // and neither may be reported as different. Tables without any total have to result in null as
  // well.
  expect(differentTotal).toBeNull();
  // A skipped cell would also lead to a warning. This matters for tables with words or dashes
  // where numbers are expected, such as "서비스" and "별도" as amounts or "-" and "일식" as quantities,
  // and for the headings that are repeated above the second room. None of them may count as
  // skipped.
  expect(skippedCells).toBe(0);
});
