/** Recognizes remarks about the VAT of prices. */

/** For example "VAT포함", "부가세 10% 포함" and "Prices include VAT", but not "부가세 미포함" or "VAT not included". */
const INCLUDED_VAT =
  /(?:부가\s*(?:가치)?세|세금|vat|tax)\s*(?:\(?10\s*%\)?\s*)?[가는은이를을도]?\s*(?:모두\s*|전부\s*)?포함(?!\s*(?:안|되지|하지|x|아님|별도))|(?<!not\s|n['’]t\s)\b(?:incl(?:\.|usive|uding|udes?|uded)?(?:\s+of)?|with)\s*(?:10\s*%\s*)?(?:vat|tax|gst)\b|\b(?:vat|tax(?:es)?|gst)(?:\s+(?:is|are))?\s*(?:10\s*%\s*)?incl/i;
/** For example "VAT 별도", "부가세 미포함", "excl. VAT" and "VAT not included". */
const EXCLUDED_VAT =
  /(?:부가\s*(?:가치)?세|세금|vat|tax)[^\n\d,.]{0,4}(?:10\s*%\)?\s*)?[^\n\d,.]{0,4}(?:별도|미포함|불포함|제외|포함\s*(?:안|되지|하지|x|아님))|\b(?:excl\w*\.?(?:\s+of)?|without|before|plus|not\s+incl\w*)\s*(?:10\s*%\s*)?(?:vat|tax|gst)\b|\b(?:vat|tax(?:es)?|gst)\s+(?:(?:is|are)\s+)?(?:not\s+incl|excl|extra)/i;

/** Not "세금계산서", which is a tax invoice. */
const VAT = /부가\s*(?:가치)?\s*세|세[액율]|세금(?!\s*계산서)|(?<![a-z])(?:v\.?a\.?t|tax(?:es)?|gst|mwst)(?![a-z])/i;

export const mentionsVat = (text: string): boolean => VAT.test(text);

export const includesVat = (text: string): boolean => INCLUDED_VAT.test(text) && !EXCLUDED_VAT.test(text);
