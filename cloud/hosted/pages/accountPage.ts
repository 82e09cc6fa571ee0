/*
 * Builds the form page of a simulated social sign-in. One form per known account and one for
 * typing in another account post to the same callback path with the fields "email" and "name", so
 * the receiver needn't tell them apart. The cancel form posts "cancel" instead of these two
 * fields. The sign-in flow travels through the page as the hidden field "state".
 */
import type { HostedAnswer } from '../http.ts';
import { html, type Language, page } from './layout.ts';

export interface KnownAccount {
  email: string;
  name: string;
}

const TEXTS = {
  ko: {
    title: (provider: string) => `${provider} 계정 선택`,
    text: '로컬 서버의 연습용 로그인 화면이에요. 실제 계정에는 접속하지 않아요.',
    email: '이메일',
    name: '이름',
    signIn: '이 계정으로 로그인',
    cancel: '취소',
  },
  en: {
    title: (provider: string) => `Choose a ${provider} account`,
    text: 'The local server simulates this sign-in. It doesn’t use any real account.',
    email: 'Email',
    name: 'Name',
    signIn: 'Sign in with this account',
    cancel: 'Cancel',
  },
};

/** Simulates the page of a social sign-in provider. It only asks which account to use. */
export function accountPage(
  language: Language,
  { provider, flowId, accounts }: { provider: string; flowId: string; accounts: KnownAccount[] },
): HostedAnswer {
  const texts = TEXTS[language];
  // Shared by the forms, so that whichever one is sent carries the flow ID. It is `Markup`, so
  // inserting it below doesn't escape it a second time.
  const flow = html`<input type="hidden" name="state" value="${flowId}">`;
  // An empty list gives no forms, which leaves the form for typing in an account and the cancel
  // button.
  const known = accounts.map(
    ({ email, name }) => html`<form method="post" action="/auth/v1/callback">${flow}
      <input type="hidden" name="email" value="${email}"><input type="hidden" name="name" value="${name}">
      <button>${name} <small>${email}</small></button></form>`,
  );
  return page(language, {
    title: texts.title(provider),
    body: html`<p>${texts.text}</p>${known}
      <form method="post" action="/auth/v1/callback">${flow}
        <label>${texts.email}<input name="email" type="email" required maxlength="254"></label>
        <label>${texts.name}<input name="name" required maxlength="120"></label>
        <button class="main">${texts.signIn}</button></form>
      <form method="post" action="/auth/v1/callback">${flow}<button class="quiet" name="cancel" value="1">${texts.cancel}</button></form>`,
  });
}
