/*
 * Turns page content into a complete HTTP answer, and provides the tools for writing that content.
 * Text passes through the `html` tag, which escapes plain values and returns `Markup`; markup can
 * then be nested in further templates without being escaped twice. `page` puts the result into a
 * common frame and adds headers that restrict what the browser loads and runs.
 */
import { randomBytes } from 'node:crypto';
import type { HostedAnswer } from '../http.ts';

export type Language = 'ko' | 'en';

/**
 * The first "ko" or "en" in the header wins, and quality values are ignored: "fr, en-US;q=0.8"
 * gives "en". Without a match, as for "de" or a missing header, the language is Korean.
 */
export function languageOf(headers: Record<string, string>): Language {
  return /\b(ko|en)\b/i.exec(headers['accept-language'] ?? '')?.[1]?.toLowerCase() === 'en' ? 'en' : 'ko';
}

/** HTML that is already escaped. */
export class Markup {
  /**
   * Inserted into pages as it is, so text from users has to go through `html` rather than straight
   * into the constructor.
   */
  readonly text: string;

  constructor(text: string) {
    this.text = text;
  }
}

/**
 * Null writes nothing, which lets templates leave out optional parts.
 */
type Value = string | number | Markup | Markup[] | null;

/** Template tag for HTML. Escapes all values that are not `Markup`. */
export function html(texts: TemplateStringsArray, ...values: Value[]): Markup {
  // A template has one more text than values, so the last text has no value after it.
  return new Markup(
    texts.map((text, index) => text + (index < values.length ? write(values[index] ?? null) : '')).join(''),
  );
}

/**
 * Calls itself for lists, so their items follow each other without a separator.
 */
function write(value: Value): string {
  if (value === null) return '';
  if (value instanceof Markup) return value.text;
  if (Array.isArray(value)) return value.map(write).join('');
  // Quotes are escaped too, because values also stand inside attributes. "<" becomes "&#60;".
  return String(value).replace(/[&<>"']/g, (letter) => `&#${letter.charCodeAt(0)};`);
}

const STYLE = `
:root { color-scheme: light dark; --ground: #f8f7f4; --ink: #2c2a27; }
@media (prefers-color-scheme: dark) { :root { --ground: #101112; --ink: #eeeae2; } }
body { margin: 0; background: var(--ground); color: var(--ink); font: 14px/1.6 Pretendard, system-ui, sans-serif; }
main { max-width: 440px; margin: 0 auto; padding: 64px 24px; }
main.wide { max-width: 720px; }
h1 { font-size: 20px; margin: 0 0 8px; }
a { color: inherit; }
li, form { margin: 12px 0; }
ul { list-style: none; padding: 0; }
li { border-top: 1px solid color-mix(in srgb, var(--ink) 14%, var(--ground)); padding-top: 12px; }
p { margin: 4px 0; white-space: pre-line; }
small { opacity: .65; }
label { display: block; margin: 8px 0; }
input { box-sizing: border-box; width: 100%; }
input, button, .button { display: block; padding: 6px 12px; border-radius: 6px; font: inherit; color: inherit;
  border: 1px solid color-mix(in srgb, var(--ink) 24%, var(--ground)); background: transparent; }
button { width: 100%; margin: 8px 0; text-align: left; cursor: pointer; }
button.main { text-align: center; background: var(--ink); color: var(--ground); }
button.quiet { text-align: center; border-color: transparent; }
.button { display: inline-block; margin-top: 16px; text-decoration: none; }
`;

/** Returns a page of the local cloud. No other script than `script` can run in it. */
export function page(
  language: Language,
  content: { title: string; body: Markup; wide?: boolean; script?: string },
): HostedAnswer {
  // New for each answer. The script tag and the header below must carry the same value, or the
  // browser refuses to run the script.
  const nonce = randomBytes(16).toString('base64');
  // The script is inserted unescaped, as entities aren't decoded inside a script element. It must
  // therefore be fixed text without a closing script tag, not something built from user input.
  const script = content.script ? `<script nonce="${nonce}">${content.script}</script>` : '';
  const body = html`<!doctype html>
<html lang="${language}"><head><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>${content.title}</title><style>${new Markup(STYLE)}</style></head>
<body><main class="${content.wide ? 'wide' : ''}"><h1>${content.title}</h1>${content.body}</main>${new Markup(script)}</body></html>`;
  // The policy starts from 'none', so images, fonts or requests would need their own directive.
  // Forms still work, because form-action doesn't fall back to default-src.
  return {
    status: 200,
    headers: {
      'content-type': 'text/html; charset=utf-8',
      'content-security-policy': `default-src 'none'; style-src 'unsafe-inline'; script-src 'nonce-${nonce}'; base-uri 'none'; frame-ancestors 'none'`,
      'cache-control': 'no-store',
      'referrer-policy': 'no-referrer',
    },
    body: body.text,
  };
}
