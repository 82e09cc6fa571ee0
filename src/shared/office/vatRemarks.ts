/** Recognizes remarks about the VAT of prices. */

/** For example "VAT포함", "부가세 10% 포함" and "Prices include VAT", but not "부가세 미포함" or "VAT not included". */
const INCLUDED_VAT =
  /(?:부가세|세금|vat|tax)\s*(?:\(?10\s*%\)?\s*)?[가는은이를을도]?\s*(?:모두\s*|전부\s*)?포함(?!\s*(?:안|되지|하지|x|아님|별도))|(?<!not\s|n['’]t\s)\b(?:incl(?:\.|usive|uding|udes?|uded)?(?:\s+of)?|with)\s*(?:10\s*%\s*)?(?:vat|tax|gst)\b|\b(?:vat|tax(?:es)?|gst)(?:\s+(?:is|are))?\s*(?:10\s*%\s*)?incl\w*/i;
/** For example "VAT 별도", "부가세 미포함", "excl. VAT" and "VAT not included". */
const EXCLUDED_VAT =
  /(?:부가세|세금|vat|tax)[^\n\d,.]{0,4}(?:10\s*%\)?\s*)?[^\n\d,.]{0,4}(?:별도|미포함|불포함|제외|포함\s*(?:안|되지|하지|x|아님))|\b(?:excl\w*\.?(?:\s+of)?|without|before|plus|not\s+incl\w*)\s*(?:10\s*%\s*)?(?:vat|tax|gst)\b|\b(?:vat|tax(?:es)?|gst)\s+(?:(?:is|are)\s+)?(?:not\s+incl\w*|excl\w*|extra)/i;

/** Not "세금계산서", which is a tax invoice. */
const VAT = /부가세|세[액율]|세금(?!\s*계산서)|(?<![a-z])(?:vat|tax(?:es)?|gst|mwst)(?![a-z])/i;

/** Tables often contain other spellings, such as "부 가 세" and "V.A.T". */
const commonSpelling = (text: string): string =>
  text.replace(/부\s*가\s*(?:가\s*치\s*)?세/g, '부가세').replace(/v\.\s?a\.\s?t\.?/gi, 'VAT');

export const mentionsVat = (text: string): boolean => VAT.test(commonSpelling(text));

export const excludesVat = (text: string): boolean => EXCLUDED_VAT.test(commonSpelling(text));

export const includesVat = (text: string): boolean => INCLUDED_VAT.test(commonSpelling(text)) && !excludesVat(text);

/** Removes such remarks. Only "설계비" remains of "설계비 (VAT 별도)". */
export const withoutVatRemarks = (text: string): string =>
  commonSpelling(text).replace(EXCLUDED_VAT, '').replace(INCLUDED_VAT, '');
