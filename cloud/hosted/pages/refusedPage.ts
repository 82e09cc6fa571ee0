/*
 * Builds the page that tells the visitor to open the address from the app, answered with status
 * 403.
 */
import type { HostedAnswer } from '../http.ts';
import { html, type Language, page } from './layout.ts';

const TEXTS = {
  ko: {
    title: '앱에서 열어 주세요',
    text: '이 페이지는 Tarvexbrd에서만 열 수 있어요. 앱에서 버튼을 다시 눌러 주세요.',
  },
  en: {
    title: 'Open this page from the app',
    text: 'Only Tarvexbrd can open this page. Click the button in the app again.',
  },
};

export function refusedPage(language: Language): HostedAnswer {
  const { title, text } = TEXTS[language];
  // The status has to come after the spread, which would otherwise set it back to 200.
  return { ...page(language, { title, body: html`<p>${text}</p>` }), status: 403 };
}
