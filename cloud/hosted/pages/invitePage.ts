import type { HostedAnswer } from '../http.ts';
import { html, type Language, page } from './layout.ts';

const TEXTS = {
  ko: {
    title: 'Tarvexbrd에 초대받았어요',
    text: '초대는 앱에서 열려요. 자동으로 열리지 않으면 아래 버튼을 눌러 주세요.',
    open: '앱에서 열기',
    install:
      '앱이 없거나 휴대폰으로 보고 있나요? 초대한 분에게 설치 방법을 물어보고, 앱을 설치한 컴퓨터에서 이 링크를 다시 열어 주세요.',
  },
  en: {
    title: 'You’re invited to Tarvexbrd',
    text: 'Your invite opens in the app. If it doesn’t open automatically, click the button below.',
    open: 'Open in the app',
    install:
      'Don’t have the app, or reading this on a phone? Ask the person who invited you how to install it, and open this link again on that computer.',
  },
};

/**
 * Browsers don't send the token after "#" to the server, so a script in the page passes it to the program. The token has
 * 43 characters. Many messengers treat Korean particles right after a link as a part of it.
 */
const OPEN_PROGRAM = `
const link = 'tarvexboard://invite/' + location.hash.slice(1, 44);
document.getElementById('open').href = link;
if (location.hash) location.href = link;
`;

export function invitePage(language: Language): HostedAnswer {
  const texts = TEXTS[language];
  return page(language, {
    title: texts.title,
    body: html`<p>${texts.text}</p><a class="button" id="open" href="tarvexboard://">${texts.open}</a><p><small>${texts.install}</small></p>`,
    script: OPEN_PROGRAM,
  });
}
