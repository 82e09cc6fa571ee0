/** Recognizes totals, taxes and discounts among the items of estimates and sheets by their names. */
import { excludesVat, includesVat, mentionsVat, withoutVatRemarks } from './vatRemarks.ts';

const SUMS = new Set(
  [
    '합계 합계액 소계 계 총계 총합계 합계금액 총액 총금액 공급가액 공급가 공급대가 견적가 견적금액 총견적 총견적금액 총공사비 총공사금액',
    '총합 공사총액 견적총액 총견적액 총공급가 총공급가액 순공사비 계약금액 총계약금액 총결제액 부가세포함금액 부가세포함총액',
    '최종금액 최종견적 최종견적금액 결제금액 총결제금액 주문금액 청구금액 부가세 부가가치세 부가세액 부가세금액 부가세포함 부가세별도 세액 세금',
    'vat vat포함 vat별도 tax totalexclvat totalinclvat total subtotal grandtotal sum totalamount totalprice totaldue amountdue',
  ].flatMap((names) => names.split(' ')),
);
const TAX = /^(?:부가(?:가치)?세|세액|vat|tax)$/;
/**
 * The word must be at the end: "할인점 간판" and "네고 후 추가 공사" are no discounts. Only a word such as "처리" can follow, or a
 * reason in English ("Discount for early payment"). "퇴직공제" is an insurance.
 */
const DISCOUNT = new RegExp(
  [
    '(?:할인|에누리|네고|nego|절사|인하|쿠폰|(?<!증\\P{L}*)감액|(?<!퇴직|건설)공제|환불|반품|discounts?|coupon|refund|d/c|^(?:단수|우수리|끝자리|sale)',
    '|(?:적립금|포인트|마일리지)(?:사용|결제)|사용(?:적립금|포인트|마일리지)',
    '|^(?:특별|추가|업체|고객|단골|현금|지인|카드|오픈|vip|special)*dc)',
    '(?:금액?|액|분|적용|반영|조정|정리|처리|절삭|차감|차액|혜택|행사|이벤트)?[^\\p{L}]*$',
    '|^조정금액$|^discount(?!ed)',
  ].join(''),
  'u',
);
/** A reason can follow, for example in "할인 오픈 행사", but "할인 매장 가구" and "할인 단가" are no discounts. */
const BEGINS_WITH_DISCOUNT =
  /^[^\p{L}([]*(?:할인|에누리|네고|절사|쿠폰|d\/c)(?:금?액)?(?!\p{L}|\s*(?:[전후](?!\p{L})|적용|반영|매장|상품|제품|품목|가구|자재|비?율|\p{L}{0,2}가격?(?!\p{L})))/iu;

/** Names are often written as "합 계", "V.A.T", "VAT (10%)" or "Total:". */
const compactName = (name: string) => name.replace(/\([^()]*\)|\d+%|[\s.:]/g, '').toLowerCase();

/** Suppliers also number and mark these names, for example "5. 부가세", "[소 계]" and "(VAT)". */
const lettersOf = (name: string) =>
  BEGINS_WITH_PRICE.test(name) ? '' : (compactName(name) || name.toLowerCase()).replace(/[^\p{L}]/gu, '');

/** "1,200,000+VAT" is the price of an item, but "5. VAT" and "10% VAT" are names. */
const BEGINS_WITH_PRICE = /^[^\p{L}\d]*(?:\d{1,3},\d{3}|\d{5}|\d+ ?\+)/u;

/** Returns whether this is exactly the name of a total or a tax, for example also "합계 (원), VAT 별도". */
export const isSumName = (name: string): boolean =>
  [name, withoutVatRemarks(name)].some((text) => SUMS.has(lettersOf(text).replace(/(?<=[계액가])원$/, '')));

/**
 * Returns whether this can be the name of a total, for example "총 결제액", "목공사 계" or "Kitchen total". Items such as "설계" and
 * "기계" have the same ending.
 */
export const canBeSumName = (name: string): boolean =>
  isSumName(name) ||
  /^(?:총|최종|total)|(?:(?<![단설기시])계|총액|금액|total)$/.test(lettersOf(withoutVatRemarks(name)));

const PRICE_WORDS = [
  '최종|총|순|실|정상?|특별?|할인|네고|에누리|절사|인하|쿠폰|행사|이벤트|적용|반영|후|전|제공|제안|제시|결정|확정|협의|합의|조정|예정|고객|회원|현금|카드|부담',
  '견적|공급|판매|소비자|계약|주문|결제|지불|지급|납부|납입|입금|청구|하실|가격?|금?액|대금|합?계',
  'final|net|gross|grand|sub|total|special|discount(?:ed)?|sales?|promo(?:tion(?:al)?)?|regular|list|original|reduced|agreed|your?|our|offer|quoted?',
  'estimated?|invoice|order|contract|customer|cash|after|before|with|incl|to|be|pay|paid|payable|due|amount|price|cost|sum',
].join('|');
const ONLY_PRICE_WORDS = new RegExp(`^(?!가전|전실|가$|subcontract)(?:${PRICE_WORDS})+$`);

/**
 * Returns whether the name only consists of words for prices, payments and discounts, for example "할인 적용가" and "Net price". In a quote,
 * this is what the client pays for everything. "할인가 매장 소파" and "단가 조사" are items, and "할인 금액" is a discount.
 */
export function isPriceName(name: string): boolean {
  const letters = lettersOf(withoutVatRemarks(name));
  // "할인가" is a price, although "할인" is a discount.
  const isPrice = /가격?$|price$|price(?:after|before|with|incl|to)|after.*discount|후$/.test(letters);
  return (
    ONLY_PRICE_WORDS.test(letters) &&
    (isPrice ||
      (/[액계]$|대금$|^총$|(?:total|amount|pay|paid|payable|due|cost|sum)$/.test(letters) && !isDiscountName(name)))
  );
}

const PAYMENT =
  /^(?:차|first|second|final|interim|progress|down|advance)*(?:계약금|예약금|착수금|선금|선급금|선수금|중도금|기성금|잔금|잔액|deposit|balance|payment|installment)(?:paid|due|payment|before|on|upon|order|signing|delivery|completion)*$/;

/** Returns whether this is a part of the total that is paid at some time, for example "계약금 30%", "2차 중도금" and "Balance due". */
export const isPaymentName = (name: string): boolean => PAYMENT.test(lettersOf(name));

/** Returns whether this is certainly a total, for example "목공사 소계". "계약금액" can also be an item of a payment plan. */
export const isTotalName = (name: string): boolean => /^계$|(?:[소합총]계|total)$/.test(lettersOf(name));

export const isTaxName = (name: string): boolean => TAX.test(lettersOf(name));

/** The client pays these in addition to the VAT. Duty is often a tenth, too. */
const OTHER_TAX = /관세|소비세|취득세|등록세|dut(?:y|ies)|customs|import tax|excise/i;

/** Returns whether this can be the VAT if its amount fits, for example "VAT금액" or the misspelled "부과세". */
export function canBeTaxName(name: string): boolean {
  if (OTHER_TAX.test(name)) return false;
  // "설계비 (VAT 별도)" is an item and "합계 VAT 별도" a total, but "부가가치세 별도" alone can be the VAT.
  const isRemark = excludesVat(name) || includesVat(name);
  if (isRemark && /\p{L}/u.test(withoutVatRemarks(name))) return false;
  return [name, lettersOf(name)].some(mentionsVat) || /^부[가과].*세$/.test(lettersOf(name));
}

/** Headings of columns with the names of items. */
export const ITEM_HEADINGS =
  '품명 품목 품목명 항목 내역 내용 공종 공사명 구분 상품명 제품명 자재명 item items name description';
const NAME_HEADINGS = new Set(
  [
    `${ITEM_HEADINGS} no # 번호 순번 평형 평수 면적 타입 세대 호수 호실 동호수`,
    '동 층 층수 실명 현장명 규격 사이즈 size type',
  ].flatMap((names) => names.split(' ')),
);

/** Headings are often written as "공 종" and "No." */
export const compactHeading = (text: string): string => text.replace(/[\s.]/g, '').toLowerCase();

/**
 * Returns whether the names of items, apartments or rooms are below this heading or beside it. Words that can also name a cost, such
 * as "room", aren't in the list.
 */
export const isNameHeading = (text: string): boolean => NAME_HEADINGS.has(compactHeading(text));

/** The reason can stand behind the discount, as in "특별 할인 - 재구매 고객". */
export const isDiscountName = (name: string): boolean =>
  [name, name.replace(/(?<=\p{L}.*)(?:[-–—:：,]|\s\/).*/su, '')].some((text) => DISCOUNT.test(compactName(text))) ||
  (BEGINS_WITH_DISCOUNT.test(name) && !canBeSumName(name));
