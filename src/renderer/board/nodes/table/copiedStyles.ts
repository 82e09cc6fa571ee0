/**
 * Returns a function that reads a style of a copied cell or paragraph: its own one, or that of its class. Spreadsheets use
 * attributes and classes.
 */
export function createStyleReader(
  content: Document,
): (element: HTMLElement, name: 'textAlign' | 'fontWeight') => string {
  const styles = new CSSStyleSheet();
  styles.replaceSync([...content.querySelectorAll('style')].map(({ textContent }) => textContent).join('\n'));
  const rules = [...styles.cssRules].filter((rule) => rule instanceof CSSStyleRule);
  return (element, name) => {
    const own = element.style[name] || (name === 'textAlign' && element.getAttribute('align'));
    const rule = own ? null : rules.findLast(({ selectorText, style }) => style[name] && element.matches(selectorText));
    return own || rule?.style[name] || '';
  };
}
