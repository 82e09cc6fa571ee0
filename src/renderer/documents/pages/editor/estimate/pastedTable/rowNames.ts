/** Recognizes totals, taxes, payments, discounts and overheads by their names. */

/** Unlike 계약금액, the amount of the whole contract. */
const PAYMENT =
  /계약금(?!액)|착수금|선급?금|중도금|잔[금액]|기\s*(?:지급|납입|입금)|^(?:지급|입금)액|^(?:deposit|(?:amount\s*)?paid|balance|(?:down|first|second|final|progress)\s*payment)/i;
/** Includes taxes, and payments, which are often listed below the total. */
const TOTAL = new RegExp(
  [
    /합\s*계|[소총]\s*계|(?:^|\s)[계합총]$|총\s*(?:액|금액|비용|공사|견적)|최종\s*(?:금액|견적)|직접\s*공사비|순\s*공사|공급가/,
    /누계|(?:견적|공사|전체|청구|결제|주문)\s*금액(?!\s*[가-힣])|견적[가액]$|\b(?:amount|balance)\s*due\b|\bpayable$/,
    /^sum$|total|부가\s*(?:가치)?세|^세[액금]|\b(?:vat|tax|gst)(?![a-z])/,
    /계약금액/,
    // The price to pay, such as 할인가 and 최종 견적가.
    /(?:협의|조정)된?\s*금액$|(?:할인|절사|네고|d\/?c)\s*(?:후|된\s*금액|적용가)|^after\b|after .*discount/,
    /^(?:(?:할인|최종|계약|결제|총|특별|행사|확정|판매|공급|견적)\s*){1,2}가격?$|^특가$/,
    PAYMENT,
  ]
    .map(({ source }) => source)
    .join('|'),
  'i',
);
/** Unlike "Total painting", which can also be an item. */
const CLEAR_TOTAL = new RegExp(
  `(?:${TOTAL.source})(?:[합계금액비가원]|공사|견적|포함|별도|제외|amount|price|cost|due|payable|(?:in|ex)cl\\w*\\b|with(?:out)?|tax|vat|[^\\p{L}])*$`,
  'iu',
);
/** Items can also have a remark such as "(부가세 별도)", which doesn't make them a tax. "(VAT)" marks a tax. */
const VAT_REMARK = /(?<=\p{L}.*)\((?!vat\))[^()]*(?:부가세|vat)[^()]*\)/iu;
const DISCOUNT =
  /(?:할인|절[사삭]|에누리|네고|nego|공제|차감|(?:단수|끝전|끝수)\s*(?:정리|조정)|^dc|d\/c|discount)(?:\s*금?액)?[^\p{L}]*$/iu;
/** Unlike "Sofa discount", which can also be the name of an item with a reduced price. */
const ONLY_DISCOUNT = new RegExp(
  `^(?:(?:특별|추가|지인|현금|회원|단골|이벤트|기타|전체|일괄|special|extra|friends?|cash)\\s*)*${DISCOUNT.source}`,
  'iu',
);
/** Words in the names of discounts, but also in those of items. */
const POSSIBLE_DISCOUNT =
  /할인|절[사삭]|네고|우대|쿠폰|혜택|프로모션|이벤트|감면|세일|포인트|적립|환급|discount|coupon|promo|rebate|^(?:less|minus)\b|\boff$|rabatt|\bdc$/i;
/** Remarks behind the name, such as "(excl. options)". */
const REMARKS = /(?<=\S)(?:\s*\([^()]*\))+\s*$/;
/** The gaps in names such as "합 계", "부 가 세" and "V.A.T". */
const LETTER_GAP = /(?<![\p{L}\d])(\p{L})[\s.]+(?=\p{L}(?![\p{L}\d]))/gu;
export const TAX = /세|vat|tax|gst/i;
/** These are often 10% of the other items, like a tax. */
export const OVERHEAD =
  /이윤|관리비|잡비|처리비|운반비|청소비|설계비|감리비|보험료|수수료|overhead|profit|contingency|insurance|\bfee\b/i;

/** Notes above the items can have sizes such as "천장고 | 2,400", which look like prices. */
const SIZE =
  /^(?:천장고|층고|높이|너비|폭|길이|깊이|둘레|(?:바닥|전용|실|시공)?\s*면적|평수|평형|(?:ceiling\s*)?height|width|length|depth|(?:floor\s*)?area)(?:\s*\([^()]*\))?$/i;

export const isSizeName = (text: string): boolean => SIZE.test(text.trim());

export function canBeTotal(text = ''): boolean {
  return matchesName(TOTAL, text);
}

export function isClearTotal(text = ''): boolean {
  return matchesName(CLEAR_TOTAL, text);
}

function matchesName(total: RegExp, text: string): boolean {
  const name = text.replace(VAT_REMARK, '');
  return total.test(name) || total.test(name.replace(REMARKS, ''));
}

/** Returns whether the name begins with that of a section, as in "거실 소계" and "Kitchen total". */
export function isSectionTotal(text = ''): boolean {
  const name = text.replace(REMARKS, '');
  const section = name.slice(0, CLEAR_TOTAL.exec(name)?.index ?? 0).trim();
  return section !== '' && !/^(?:grand|final|net|sub|총|최종|전체|견적|공사비?)$/i.test(section) && !isTaxName(name);
}

/** Unlike subtotals, taxes and payments. */
export function isGrandTotal(text = ''): boolean {
  return (
    isClearTotal(text) &&
    /합\s*계|총|최종|total|(?:견적|청구|결제|주문|협의|조정)된?\s*금액|payable|후|after|[^급]가(?:격|\s*\(|$)/i.test(
      text,
    ) &&
    !/^sub/i.test(text.trim())
  );
}

/** Unlike names such as 세면대, and totals such as "합계 (VAT 포함)". */
export const isTaxName = (text: string) =>
  TAX.test(text.replace(VAT_REMARK, '')) && !/포함|\bincl/i.test(text) && canBeTotal(text);

export function isPaymentName(text = ''): boolean {
  return PAYMENT.test(text);
}

export function isDiscountName(text = ''): boolean {
  return DISCOUNT.test(text.replace(REMARKS, '')) && !canBeTotal(text);
}

/** Returns whether the name can't belong to an item with a reduced price. */
export function isOnlyDiscount(text = ''): boolean {
  return ONLY_DISCOUNT.test(text.replace(REMARKS, '')) && !canBeTotal(text);
}

export const canBeDiscount = (text: string): boolean => POSSIBLE_DISCOUNT.test(text);

/** Removes the gaps between the letters of totals and discounts, so that their names are recognized. */
export function withoutLetterGaps(text: string): string {
  const joined = text.replace(LETTER_GAP, '$1');
  return joined !== text && (TOTAL.test(joined) || DISCOUNT.test(joined)) ? joined : text;
}
