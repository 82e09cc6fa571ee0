import type { HostedAnswer } from '../http.ts';
import { html, type Language, page } from './layout.ts';

const TEXTS = {
  ko: {
    title: 'Tarvexbrd에 초대받았어요',
    text: '초대는 프로그램에서 열려요. 저절로 열리지 않으면 아래 버튼을 누르세요.',
    open: '프로그램에서 열기',
  },
  en: {
    title: 'You’re invited to Tarvexbrd',
    text: 'The invitation opens in the program. If it doesn’t open by itself, use the button below.',
    open: 'Open in the program',
  },
};

/** Browsers don't send the token after "#" to the server, so a script in the page passes it to the program. */
const OPEN_PROGRAM = `
const link = 'tarvexboard://invite/' + location.hash.slice(1);
document.getElementById('open').href = link;
if (location.hash) location.href = link;
`;

export function invitePage(language: Language): HostedAnswer {
  const texts = TEXTS[language];
  return page(language, {
    title: texts.title,
    body: html`<p>${texts.text}</p><a class="button" id="open" href="tarvexboard://">${texts.open}</a>`,
    script: OPEN_PROGRAM,
  });
}
