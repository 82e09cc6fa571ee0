/** Finds prices between other words, for example in the remark "배송비 60,000원 별도". */

/** A number alone must be large, because "2,400" can also be a size in millimeters. */
const FORMS = [
  /[₩￦] ?\d[\d,]*/,
  /krw ?\d[\d,]*/,
  /\d[\d,.]*(?: ?[천백만억](?: ?\d[\d,]*)?)* ?(?:원(?![단룸목통형])|won\b|krw\b)/,
  // In messages: "15만", "9만5천이에요" and "95000입니다". Prices are whole hundreds, but article numbers rarely are.
  /\d[\d,.]* ?[천백]?[만억](?: ?\d+ ?(?:[천백]만?|만))?(?=$|[\s),.~에이입]|정도)/,
  /(?<=[\s:=(][-−△▲+]?|[가-힣])[1-9]\d{2,6}00(?![a-z])/,
  /(?<![a-z\d,./]|\d-)(?:\d{2,3},\d{3}|\d{1,3}(?:,\d{3}){2,})(?![a-z])/,
  // Small charges, such as "배송비 3,000 별도" and "(+5,000)".
  /(?<=[비료] ?|\+ ?)\d,\d{3}/,
  /(?<=[^\sx×*]\s)\d,\d{3}$/,
  // Not the date 20261230 or the article 123456.
  /(?<=^[-−△▲+]?)(?!20\d{6}$)[1-9]\d{4,7}0$/,
].map(({ source }) => source);
/** For example "50,000시간" and "12,000 mm". */
const COUNTED =
  '(?:[㎜㎝㎡㎥]|(?:[mck]?m[²³23]?|kg|lm|lx|rpm|btu|k|w|ea|pcs|hours?|hrs?)(?![a-z])|(?:시간|루멘|켤레|[개장매회평자])(?![가-힣]))';
/** "50,000원 이상 무료 배송" and "100원 단위 절사" aren't about an amount of the table. */
const PRICE = new RegExp(
  `(?:[-−△▲] ?)?(?:${FORMS.join('|')})(?![\\d,]*\\d| ?원? ?(?:단위|미만|이하|이상)| ?${COUNTED})`,
  'gi',
);

export interface NamedPrice {
  /** The words before the price. */
  name: string;
  price: string;
}

export function pricesInText(text: string): NamedPrice[] {
  let end = 0;
  return [...text.trim().matchAll(PRICE)].map(({ 0: price, index }) => {
    const name = text
      .trim()
      .slice(end, index)
      .replace(/^[^\p{L}\d]+|[^\p{L}\d)%]+$/gu, '');
    end = index + price.length;
    return { name, price };
  });
}
