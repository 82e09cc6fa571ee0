/** HTML pages for messages about published tours, in the language of the visitor's browser. */
export type Language = 'ko' | 'en';

/**
 * Embedded in each page, because the policy for plain pages allows inline styles but no
 * stylesheets, fonts or images from a URL. `main.notice` belongs to the `notice` option of
 * `htmlPage`.
 */
const STYLE = `
  body { margin: 0; font: 16px/1.6 system-ui, 'Apple SD Gothic Neo', 'Malgun Gothic', sans-serif; color: #1c1c1a; background: #f6f5f2 }
  main { box-sizing: border-box; max-width: 760px; margin: 0 auto; padding: 48px 20px; overflow-wrap: anywhere; word-break: keep-all }
  main.notice { min-height: 100vh; display: flex; flex-direction: column; justify-content: center; text-align: center; max-width: 480px }
  h1 { margin: 0 0 8px; font-size: 24px; line-height: 1.3; font-weight: 600 }
  h2 { margin: 40px 0 12px; font-size: 18px; font-weight: 600 }
  p { margin: 0 0 16px; color: #5b5a55 }
  form { display: flex; flex-wrap: wrap; gap: 8px; justify-content: center; margin-top: 24px }
  input, button { font: inherit; min-height: 44px; box-sizing: border-box; border-radius: 8px }
  input { width: 180px; padding: 0 14px; border: 1px solid #b9b7b0; background: #fff; text-align: center; letter-spacing: .2em }
  button { padding: 0 20px; border: 0; background: #1c1c1a; color: #fff; cursor: pointer }
  :focus-visible { outline: 2px solid #2f6fed; outline-offset: 2px }
  [role=alert] { margin-top: 16px; color: #b3261e }
  dl.totals { display: flex; gap: 40px; margin: 24px 0 0 }
  dl.totals div { display: flex; flex-direction: column-reverse }
  dl.totals dd { margin: 0; font-size: 32px; line-height: 1.2; font-variant-numeric: tabular-nums }
  dt { color: #5b5a55; font-size: 14px }
  table { width: 100%; border-collapse: collapse; font-variant-numeric: tabular-nums }
  td, th { padding: 8px 0; border-top: 1px solid #dddbd4; text-align: left; font-weight: 400 }
  td:last-child { text-align: right }
  ol { list-style: none; margin: 0; padding: 0 }
  li { padding: 16px 0; border-top: 1px solid #dddbd4 }
  li dl { display: grid; grid-template-columns: minmax(72px, auto) 1fr; gap: 2px 16px; margin: 8px 0 0 }
  li dd { margin: 0; white-space: pre-wrap }
  @media (prefers-color-scheme: dark) {
    body { color: #f1f0ec; background: #1c1c1a } p, dt { color: #b5b3ab }
    input { background: #2a2a27; color: inherit; border-color: #6d6b64 } button { background: #f1f0ec; color: #1c1c1a }
    td, th, li { border-color: #3a3a36 } [role=alert] { color: #ffb4ab }
  }`;

/**
 * Takes the first supported language in the order of the header and ignores the quality values.
 * `ja,ko-KR;q=0.8,en;q=0.9` is cut to `ja`, `ko`, `en` and gives `ko`. A missing header or one
 * without a supported language gives English.
 */
export function languageOf(acceptLanguage = ''): Language {
  const wanted = acceptLanguage
    .toLowerCase()
    .split(',')
    .map((entry) => entry.trim().slice(0, 2));
  return wanted.find((language): language is Language => language === 'ko' || language === 'en') ?? 'en';
}

export function escapeHtml(text: string): string {
  // Numeric references need no table of names: `<` becomes `&#60;`. Both kinds of quotes are
  // replaced too, so the result also fits into quoted attributes. The single pass doesn't escape
  // its own `&` again.
  return text.replace(/[&<>"']/g, (mark) => `&#${mark.charCodeAt(0)};`);
}

/** `content` is HTML; the title is escaped. */
export function htmlPage(language: Language, title: string, content: string, { notice = false } = {}): string {
  // Callers have to run `escapeHtml` on plain text before they put it into `content`, since it is
  // inserted unchanged. The style is inserted unchanged as well, so it must not contain a closing
  // style tag.
  return `<!doctype html>
<html lang="${language}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="robots" content="noindex">
<title>${escapeHtml(title)}</title>
<style>${STYLE}</style>
</head>
<body><main${notice ? ' class="notice"' : ''}>${content}</main></body>
</html>
`;
}
