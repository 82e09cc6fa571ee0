/**
 * Corrects copied HTML that contains other text than the program or website shows. All places that read pasted content
 * use it.
 */
import { removeHiddenText, textsOf, textWithLines } from './copiedLines.ts';

const HIDDEN = /mso-hide|mso-element:\s*comment|msocom/i;
const FIELD = /<(?:select|input|textarea|button)/i;
const NEGATIVE = /sdval="-|3(?:"|&quot;):-|\[(?:Red|빨강)/i;

/** `plain` is the text that was copied together with the HTML. Returns the same HTML if it is correct. */
export function withShownText(html: string, plain = ''): string {
  if (![HIDDEN, FIELD, NEGATIVE].some((part) => part.test(html))) return html;
  // `DOMParser` creates an inactive document: it runs no scripts and loads nothing.
  const content = new DOMParser().parseFromString(html, 'text/html');
  const changes = [
    HIDDEN.test(html) && removeHiddenText(content.body),
    FIELD.test(html) && replaceFormFields(content.body, plain),
    NEGATIVE.test(html) && addMinusSigns(content),
  ];
  return changes.includes(true) ? content.documentElement.outerHTML : html;
}

/** Returns the plain text that was copied together with the HTML, as the program or website shows it. */
export function shownPlainText(text: string, html: string): string {
  const shown = withShownText(html, text);
  return shown === html ? text : textWithLines(new DOMParser().parseFromString(shown, 'text/html').body);
}

type FormField = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;
const FORM_FIELDS = 'select, textarea, input:not([type="checkbox" i], [type="radio" i])';

/**
 * Shopping carts have fields for their quantities. The text of a dropdown would be all its options, and that of a quantity
 * its buttons "-" and "+".
 */
function replaceFormFields(body: HTMLElement, plain: string): boolean {
  const fields = [...body.querySelectorAll<FormField>(FORM_FIELDS)];
  const values = currentValues(body, fields, plain) ?? fields.map(defaultValue);
  for (const [index, field] of fields.entries()) field.replaceWith(values[index] ?? '');
  // Outside of tables, buttons are often headings that open a text.
  const buttons = body.querySelectorAll('td button');
  for (const button of buttons) button.remove();
  return fields.length + buttons.length > 0;
}

function defaultValue(field: FormField): string {
  if (field instanceof HTMLSelectElement) return field.selectedOptions[0]?.text ?? '';
  return /^(?:text|number|tel|textarea)$/.test(field.type) ? field.value : '';
}

/**
 * Browsers copy the values that the fields had at first. Only the plain text contains what the user has chosen, on a line
 * between the texts before and after the field. Returns null if the plain text differs.
 */
function currentValues(body: HTMLElement, fields: readonly FormField[], plain: string): string[] | null {
  const texts = [...textsOf(body)].filter(({ parentElement }) => !parentElement?.closest('select, textarea, style'));
  const nodes = [...texts, ...fields].sort((node, other) =>
    node.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING ? -1 : 1,
  );
  const placeOf = (text: Text) => plain.indexOf(wordsOf(text), start);
  const values: string[] = [];
  let start = 0;
  for (const [index, node] of nodes.entries()) {
    if (node instanceof Text) {
      if (placeOf(node) < 0) return null;
      start = placeOf(node) + wordsOf(node).length;
    } else {
      const next = nodes.slice(index).find((other) => other instanceof Text);
      const [value = ''] = plain
        .slice(start, next && placeOf(next))
        .trim()
        .split('\n');
      values.push(value.trim());
      start = plain.indexOf(value, start) + value.length;
    }
  }
  return values;
}

const wordsOf = ({ data }: Text): string => data.trim().replace(/\s+/g, ' ');

/** Cells of LibreOffice and Google Sheets contain their exact number. */
const NEGATIVE_CELL = `td[sdval^="-"], td[data-sheets-value*='"3":-']`;
/** Excel only writes the number format, and the color that a negative number gets from it. */
const RED_NUMBER = 'td font[color="#FF0000" i]';
const RED_FORMAT = /mso-number-format:\s*["'][^"'{}]*;\\?\[(?:Red|빨강)/i;
const CLASS_WITH_RED_FORMAT = new RegExp(`\\.([\\w-]+)\\s*\\{[^{}]*${RED_FORMAT.source}`, 'gi');

/**
 * Spreadsheets can show negative numbers in red instead of with a minus sign. Without the color, a credit would be added to
 * the total.
 */
function addMinusSigns(content: Document): boolean {
  const css = [...content.querySelectorAll('style')].map(({ textContent }) => textContent).join('\n');
  const classes = [...css.matchAll(CLASS_WITH_RED_FORMAT)].map(([, name = '']) => name);
  const red = [...content.querySelectorAll(RED_NUMBER)].flatMap((font) => font.closest('td') ?? []);
  const negative = red.filter(
    (cell) =>
      RED_FORMAT.test(cell.getAttribute('style') ?? '') || classes.some((name) => cell.classList.contains(name)),
  );
  let hasChanged = false;
  for (const cell of [...content.querySelectorAll(NEGATIVE_CELL), ...negative]) {
    // Other formats show the sign, for example as "(500)" or "△500", and can round a number to 0.
    if (!/[1-9]/.test(cell.textContent) || /[-−－–(△▲]/.test(cell.textContent)) continue;
    const number = [...textsOf(cell)].find(({ data }) => /\d/.test(data));
    if (number) number.data = number.data.replace(/\p{Sc}?\s*\d/u, '-$&');
    hasChanged = true;
  }
  return hasChanged;
}
