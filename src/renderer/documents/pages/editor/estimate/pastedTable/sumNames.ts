/**
 * Recognizes totals, taxes, payments and discounts by their names. Don't add every possible name: if a copied amount doesn't fit
 * its name, the user must say what it is, see `markSums`.
 */

const TAX = /^\+?(?:\d+%)?(?:부가(?:가치)?세액?|vat|세액|세금|제세|tax|gst|mwst)(?:\d+%)?(?:별도)?$/;
/** "일금" is in front of an amount in words. "비계" is a scaffold. */
const SUM =
  /^일금|^(?!비계$)(?:(?:총|최종|예상|예정|결제|하실|청구|도급|주문|견적|전체|공사|직접|순|원가|비|전|페이지|할인[된후]|grand|sub|net|final|invoice)*(?:[합소총누]?계|합산|이월|[금총]액|공급가액?|(?:견적|할인|최종|제출|납품|특)가|토탈|total|ttl|sum|amountdue|payable|zwischensumme|gesamt)(?:금액)?|(?:총|순|최종)(?:예상|상품|견적|공사|시공)?(?:비|금액)?)(?:(?:vat|부가세)?(?:포함|별도)|(?:incl|excl)\w*\d*%?)?$/;
/** For example "철거 소계" or "Kitchen total". */
const SECTION_SUM = /(?:소계|합계|total)$/;
/** Not "선금속 몰딩" or "Balance stool". */
const PAYMENT =
  /^(?:계약금|착수금|선급?금|예약금|선입금|중도금|잔금|잔액|기지급액?|기?입금액?|계약시)(?![가-힣])|^(?:deposit|balance|downpayment)(?:due|paid|payment|\d+%)*$/;
/** Not "할인매장 철거" or "욕실 환풍기 DC". */
const DISCOUNT =
  /^(?:할인(?!가|매장)|에누리|네고|nego|절사|단수|우수리|끝자리|조정금액|sale$|discount)|(?:할인|에누리|네고|절사|인하|discount|d\/c)(?:\d+%)?$|^(?:특별|추가|업체|고객|단골|현금|지인|카드|오픈|vip|special|\d+%)*dc(?:\d+%)?$/;

/** For example "계약금액", "최종 협의" or "Agreed price". */
const PRICE = /^(?:최종|final)|(?:금액|가격|amount|price)$/;

/** For example "- ", "▶ ", "1. " or "①". */
const LIST_MARKER = /^\s*(?:[-–—•·※■□●○◆◇▶▷►]|[①-⑳]|\d{1,2}[.)](?!\d))/;

/** "Delivery (without VAT)" is no tax. */
export const withoutRemarks = (name: string): string => name.replace(/\([^()]*\)/g, '');

/** Names are often written as "합 계", "V.A.T" or "VAT (10%)". */
const compactName = (name: string) =>
  withoutRemarks(name.replace(LIST_MARKER, ''))
    .replace(/[\s.:*]/g, '')
    .toLowerCase();

export const isTaxName = (name: string): boolean => TAX.test(compactName(name));

export const isSumName = (name: string): boolean => SUM.test(compactName(name));

/** Further items can be below a subtotal. */
export const isSubtotalName = (name: string): boolean => /소계|^sub/.test(compactName(name));

export const canBeSectionSumName = (name: string): boolean => SECTION_SUM.test(compactName(name));

export const isPaymentName = (name: string): boolean => PAYMENT.test(compactName(name));

export const isDiscountName = (name: string): boolean => DISCOUNT.test(compactName(name));

/** Whether this names a price and not what is paid for. */
export const isPriceName = (name: string): boolean => PRICE.test(compactName(name));
