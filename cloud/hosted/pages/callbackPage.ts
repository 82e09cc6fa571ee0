import type { HostedAnswer } from '../http.ts';
import { html, type Language, page } from './layout.ts';

const TEXTS = {
  ko: {
    title: 'Tarvexbrd로 돌아가기',
    text: '프로그램이 저절로 열리지 않으면 아래 버튼을 누르세요.',
    existingTitle: '이미 가입한 이메일입니다',
    existingText: '프로그램에서 새 비밀번호를 정하거나, 쓰던 비밀번호로 로그인하세요.',
    open: '프로그램 열기',
  },
  en: {
    title: 'Back to Tarvexbrd',
    text: 'If the program does not open by itself, press the button below.',
    existingTitle: 'This address already has an account',
    existingText: 'Set a new password in the program, or sign in with the one you have.',
    open: 'Open the program',
  },
};

/** Only the browser ever sees what stands behind the "#", so the page itself hands it on. */
const HAND_ON = `
const link = 'tarvexboard://auth/callback' + location.search + location.hash;
document.getElementById('open').href = link;
if (location.search || location.hash) location.href = link;
`;

export function callbackPage(language: Language, existingSignup: boolean): HostedAnswer {
  const texts = TEXTS[language];
  return page(language, {
    title: existingSignup ? texts.existingTitle : texts.title,
    body: html`<p>${existingSignup ? texts.existingText : texts.text}</p>
      <a class="button" id="open" href="tarvexboard://auth/callback">${texts.open}</a>`,
    script: HAND_ON,
  });
}
