/** Recognizes totals, taxes, payments and discounts by their names. */

const TAX = /^\+?(?:\d+%)?(?:부가(?:가치)?세액?|vat|세액|세금|제세|tax|gst|mwst)(?:\d+%)?(?:별도)?$/;
/** "비계" is a scaffold. */
const SUM =
  /^(?!비계$)(?:총|최종|견적|전체|청구|도급|결제|주문|공사|직접|순|원가|비용?|(?:할인|네고|절사|dc)(?:후|된|적용)|grand|sub|net|final|invoice)*(?:합계|소계|총계|누계|계|총액?|(?<=도급|청구|공사)액|총견적|금액|공급가액?|견적가|(?:할인|최종|특)가|총(?:시공비|공사비|예상|상품)|순공사비|결제예정|토탈|total|sum|amountdue|payable|zwischensumme|gesamt)(?:금액|비용|액|amount|price|cost)?(?:(?:vat|부가세)?(?:포함|별도)|(?:incl|excl)\w*\d*%?)?$|^(?:vat|부가세)포함$/;
/** Also names of single costs. */
const POSSIBLE_TOTAL = /^(?:총|순|최종|실)*(?:공사비용?|원가|합|견적|계약금액|결제금액)$/;
/** For example "철거 소계" or "Kitchen total". */
const SECTION_SUM = /(?:소계|합계|total)$/;
/** Not "선금속 몰딩" or "Balance stool". */
const PAYMENT =
  /^(?:계약금|착수금|선급?금|예약금|선입금|중도금|잔금|잔액|기지급액?|기?입금액?|계약시)(?![가-힣])|^(?:deposit|balance|downpayment)(?:due|paid|payment|\d+%)*$/;
/** Not "할인매장 철거" or "24V DC". */
const DISCOUNT =
  /^(?:할인(?!가|매장)|에누리|네고|절사|discount)|(?:할인|에누리|네고|절사|discount|(?<![\dv])d\/?c)(?:\d+%)?$/;
const POSSIBLE_DISCOUNT =
  /할인(?!가)|절사|에누리|네고|공제|차감|우대|쿠폰|적립금|혜택|프로모션|감면|환급|(?:이벤트|포인트)$|(?:^|단수|끝전|단위|미만|이하)절삭|감액|(?:단수|끝전)(?:정리|조정|처리)|^d\/?c|d\/?c$|discount|coupon|promo|rebate|rabatt|^rounding|^(?:price)?adjustment|^less|^minus/;

/** For example "- ", "▶ ", "1. " or "①". */
const LIST_MARKER = /^\s*(?:[-–—•·※■□●○◆◇▶▷►]|[①-⑳]|\d{1,2}[.)](?!\d))/;

/** Names are often written as "합 계", "V.A.T" or "VAT (10%)". */
const compactName = (name: string) =>
  name
    .replace(LIST_MARKER, '')
    .replace(/\([^()]*\)|[\s.:*]/g, '')
    .toLowerCase();

export const isTaxName = (name: string): boolean => TAX.test(compactName(name));

export const isSumName = (name: string): boolean => SUM.test(compactName(name)) && !isTaxName(name);

/** Further items can be below a subtotal. */
export const isSubtotalName = (name: string): boolean => /소계|^sub/.test(compactName(name));

/** Only the items above can prove that such an amount is their sum. */
export const canBeTotalName = (name: string): boolean => name === '' || POSSIBLE_TOTAL.test(compactName(name));

export const canBeSectionSumName = (name: string): boolean => SECTION_SUM.test(compactName(name));

export const isPaymentName = (name: string): boolean => PAYMENT.test(compactName(name));

export const isDiscountName = (name: string): boolean => DISCOUNT.test(compactName(name));

/** Only a copied total can prove that such an amount is subtracted, because "포인트" is also an accent in a room. */
export const canBeDiscountName = (name: string): boolean => POSSIBLE_DISCOUNT.test(compactName(name));
