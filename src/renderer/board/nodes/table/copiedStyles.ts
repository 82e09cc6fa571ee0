/** LibreOffice writes colors into attributes. */
const ATTRIBUTES: Readonly<Record<string, string>> = { textAlign: 'align', color: 'color', backgroundColor: 'bgcolor' };

/**
 * Returns a function that reads a style of a copied cell or paragraph: its own one, or that of its class. Spreadsheets use
 * attributes and classes.
 */
export function createStyleReader(
  content: Document,
): (element: HTMLElement, name: 'textAlign' | 'fontWeight' | 'color' | 'backgroundColor' | 'textDecoration') => string {
  const styles = new CSSStyleSheet();
  styles.replaceSync([...content.querySelectorAll('style')].map(({ textContent }) => textContent).join('\n'));
  // Reading a style from a rule is slow, and spreadsheets have thousands of cells.
  const rules = [...styles.cssRules]
    .filter((rule) => rule instanceof CSSStyleRule)
    .map(({ selectorText, style: { textAlign, fontWeight, color, backgroundColor, textDecoration } }) => {
      return { selectorText, textAlign, fontWeight, color, backgroundColor, textDecoration };
    });
  return (element, name) => {
    const own = element.style[name] || element.getAttribute(ATTRIBUTES[name] ?? '');
    return own || rules.findLast((rule) => rule[name] && element.matches(rule.selectorText))?.[name] || '';
  };
}
