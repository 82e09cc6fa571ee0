/*
 * Builds the page on which a browser lands after an authentication link, and hands the result to
 * the desktop program. The server picks the title and text, and puts the two sign-up outcomes into
 * the page as hidden templates. The script then reads the part after "#": for a sign-up it swaps
 * in one of the templates, otherwise it opens the program with the full query and fragment.
 */
import type { HostedAnswer } from '../http.ts';
import { html, type Language, page } from './layout.ts';

/**
 * The keys "confirmed" and "expired" are also the element IDs that the script looks up, so they
 * have to be renamed together.
 */
const TEXTS = {
  ko: {
    title: 'Tarvexbrd로 돌아가기',
    text: '앱이 자동으로 열리지 않으면 아래 버튼을 눌러 주세요.',
    existingTitle: '이미 가입한 이메일이에요',
    existingText: '앱에서 새 비밀번호를 설정하거나, 쓰던 비밀번호로 로그인해 주세요.',
    open: '앱 열기',
    confirmed: {
      title: '이메일 주소를 확인했어요',
      text: '이제 이 페이지를 닫고 Tarvexbrd로 돌아가세요. 자동으로 로그인돼요.',
    },
    expired: {
      title: '만료됐거나 이미 사용한 링크예요',
      text: 'Tarvexbrd에서 로그인해 보세요. 안 되면 확인 메일을 다시 받을 수 있어요.',
    },
  },
  en: {
    title: 'Back to Tarvexbrd',
    text: 'If the app doesn’t open automatically, click the button below.',
    existingTitle: 'This email address already has an account',
    existingText: 'Choose a new password in the app, or sign in with the one you have.',
    open: 'Open the app',
    confirmed: {
      title: 'Your email address is confirmed',
      text: 'You can close this page and go back to Tarvexbrd. It signs you in automatically.',
    },
    expired: {
      title: 'This link has expired or was already used',
      text: 'Try to sign in to Tarvexbrd. If that doesn’t work, you can resend the email from there.',
    },
  },
};

/**
 * Browsers don't send the part after "#" to the server, so a script in the page passes it to the program. Not after a
 * sign-up: the program detects the confirmation itself, and the browser would only ask for permission to open it.
 */
const HAND_ON = `
const link = 'tarvexboard://auth/callback' + location.search + location.hash;
const answer = new URLSearchParams(location.hash.slice(1));
document.getElementById('open').href = link;
if (answer.get('type') === 'signup') {
  const outcome = document.getElementById(answer.has('access_token') ? 'confirmed' : 'expired');
  document.title = outcome.content.querySelector('h1').textContent;
  document.querySelector('main').replaceChildren(outcome.content);
} else if (location.search || location.hash) location.href = link;
`;

/**
 * `existingSignup` changes just the title and the text. The script is the same in both cases, and
 * opens the program as soon as the address has a query or a fragment that isn't from a sign-up.
 */
export function callbackPage(language: Language, existingSignup: boolean): HostedAnswer {
  const texts = TEXTS[language];
  return page(language, {
    title: existingSignup ? texts.existingTitle : texts.title,
    body: html`<p>${existingSignup ? texts.existingText : texts.text}</p>
      <a class="button" id="open" href="tarvexboard://auth/callback">${texts.open}</a>
      ${(['confirmed', 'expired'] as const).map((id) => outcome(id, texts[id]))}`,
    script: HAND_ON,
  });
}

/**
 * Browsers don't display the content of a template element. The script takes the h1 from it for
 * the window title before it moves the content into the page, because moving empties the template.
 */
function outcome(id: string, { title, text }: { title: string; text: string }) {
  return html`<template id="${id}"><h1>${title}</h1><p>${text}</p></template>`;
}
