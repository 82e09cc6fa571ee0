import { expect, test } from 'vitest';
import { isDiscountName } from '../../../../../shared/office/itemNames.ts';
import { createEstimateData } from '../../../../../shared/pages/pageEstimateContract.ts';
import { completeQuantity, wronglyAdded } from './typedItem.ts';

test.each([
  ['q', { q: '3.25', u: '%' }, '0.05', { q: '0.05', u: '%' }],
  ['u', { q: '3.25', u: '%' }, '식', { q: '3.25', u: '식' }],
  ['u', { q: '5', u: '%' }, '식', { q: '0.05', u: '' }],
] as const)(
  'after typing into the field %s, completes %j, which had "%s" before, to %j',
  (field, typed, before, item) => {
    const data = { ...createEstimateData(), items: [{ d: '관리비', p: '1000000', ...typed }] };
    const { items } = completeQuantity(data, { row: 0, field }, { text: typed[field], before });
    expect(items).toEqual([{ d: '관리비', p: '1000000', ...item }]);
  },
);

test.each<[string, string, string | null, boolean?]>([
  ['할인', '100000', 'discount'],
  ['할인', '-100000', null],
  ['할인', '', null],
  ['단수 조정', '3', null],
  ['소계', '50000', 'subtotal'],
  ['목공 소계', '50000', 'subtotal'],
  ['합계', '80000', 'subtotal'],
  ['공사 총액', '80000', 'subtotal'],
  ['목공사 계', '50000', 'subtotal'],
  ['설계', '30000', null],
  ['', '80000', 'subtotal'],
  ['', '88000', 'subtotal'],
  ['', '8000', 'vat'],
  ['', '60000', null],
  ['합계', '70000', null],
  ['조명', '80000', null],
  ['부가세', '8000', 'vat'],
  ['5. 부가세', '8100', 'vat'],
  ['부과세(10%)', '8000', 'vat'],
  ['부과세(10%)', '9000', null],
  ['관세(10%)', '8000', null],
  ['세 금', '8000', 'vat'],
  ['월세', '30000', null],
  ['가구 도면 상세', '8000', null],
  ['부가가치세 별도', '8000', 'vat'],
  ['VAT 미포함', '8000', 'vat'],
  ['설계비 (VAT 별도)', '8000', null],
  ['부가세', '8000', null, false],
])('the row "%s" with the price "%s" below two sections is added by mistake: %s', (d, p, mistake, vat = true) => {
  const rows = [['철거'], ['벽 철거', '30000'], ['목공'], ['문틀', '20000'], ['몰딩', '30000'], [d, p]];
  const items = rows.map(([name = '', price = '']) => ({ d: name, q: '', u: '', p: price }));
  expect(wronglyAdded({ items, vat }, 5)).toBe(mistake);
});

test.each([
  ['지인D/C 특별할인 네고 NEGO SALE 단수 우수리 절사 에누리 할인금액 단수조정', true],
  ['단수처리 끝자리절삭 할인쿠폰 네고분 DC차감 Discounts DiscountForEarlyPayment', true],
  ['할인_오픈_기념_행사 할인_-_재구매_고객 할인:_오픈_행사 특별할인-재구매 2)_네고_재구매 할인(10%)_지인', true],
  [
    '쿠폰 적립금_사용 포인트_사용 사용_포인트 감액 계약금_공제 환불 반품 쿠폰_첫_구매 오픈_할인_행사 절사_만원_미만 Coupon Promo_discount_/_new',
    true,
  ],
  ['할인_매장_가구 네고_후_추가_공사 할인_후_합계 할인_단가 할인_적용_금액 [할인]_소파 할인_전_금액 할인율', false],
  ['포인트_벽지 포인트_조명 적립금 반품_배송비 환불_수수료 퇴직공제 DC_모터 증감액 증·감액', false],
  ['할인매장 할인점간판 네고후추가공사 욕실환풍기DC 절삭 네임택 DiscountedChair', false],
])('recognizes discounts by their names: %s', (names, expected) => {
  const found = names.split(' ').map((name) => isDiscountName(name.replaceAll('_', ' ')));
  expect(new Set(found)).toEqual(new Set([expected]));
});
