/** Copied HTML and its lines, for the tests of all places that paste text. */
export const COPIED_LINES: readonly [html: string, lines: readonly string[]][] = [
  ['<b>3 </b><i>45,000</i>', ['3 45,000']],
  ['<span>Oak</span> <span>floor</span>', ['Oak floor']],
  ['3<br>45,000', ['3', '45,000']],
  ['<div>3</div>45,000', ['3', '45,000']],
  ['12 <u>m2</u><div>45,000</div>', ['12 m2', '45,000']],
  ['3<h2>45,000</h2>', ['3', '45,000']],
  ['<h5>3</h5><section>45,000</section>', ['3', '45,000']],
  ['<dl><dt>3</dt><dd>45,000</dd></dl>', ['3', '45,000']],
  ['<center>3</center><center>45,000</center>', ['3', '45,000']],
  ['3<ul><li>45,000<ul><li>7</li></ul></li></ul>8', ['3', '45,000', '7', '8']],
];
