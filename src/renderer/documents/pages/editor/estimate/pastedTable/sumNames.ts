/** Recognizes totals and taxes by their names. Their amounts must confirm it. */

const TAX = /^(?:부가(?:가치)?세|vat|세액|제세|tax|gst)(?:\d+%)?$/;
const SUM =
  /^(?:총|최종|견적|전체|청구|도급|결제|주문|공사|직접|순|원가|비용?|(?:할인|네고|절사|dc)(?:후|된|적용)|grand|sub|net|final|invoice)*(?:합계|소계|총계|누계|계|총액?|(?<=도급|청구|공사)액|총견적|금액|공급가액?|견적가|total|sum|amountdue)(?:금액|비용|액|amount|price|cost)?(?:(?:vat|부가세)?(?:포함|별도)|(?:incl|excl)\w*\d*%?)?$|^(?:vat|부가세)포함$/;
const PAYMENT = /^(?:계약금|착수금|선급?금|중도금|잔금|잔액|기지급액?|입금액?)|^(?:deposit|balance|down ?payment)/;

/** Names are often written as "합 계", "V.A.T" or "VAT (10%)". */
export const compactName = (name: string) => name.replace(/\([^()]*\)|[\s.:*]/g, '').toLowerCase();

export const isTaxName = (name: string): boolean => TAX.test(compactName(name));

export const isSumName = (name: string): boolean => SUM.test(compactName(name)) && !isTaxName(name);

export const isPaymentName = (name: string): boolean => PAYMENT.test(compactName(name));
