/*
 * Lists the emails that the local server keeps instead of sending them, so that a confirmation
 * link can be opened from the browser. The list keeps the order in which the caller passes the
 * emails.
 */
import type { HostedAnswer } from '../http.ts';
import { html, type Language, page } from './layout.ts';

export interface OutboxMail {
  to_address: string;
  subject: string;
  text: string;
  /**
   * Null for an email without a link, which then gets no button.
   */
  link: string | null;
  sent_at: Date;
}

const TEXTS = {
  ko: {
    title: '보낸 메일',
    text: '이 컴퓨터에서 실행 중인 로컬 서버는 메일을 밖으로 보내지 않고 여기에 모아 둬요.',
    empty: '아직 보낸 메일이 없어요. 앱에서 가입하면 확인 메일이 여기에 나타나요.',
    open: '링크 열기',
  },
  en: {
    title: 'Sent emails',
    text: 'The local server on this computer doesn’t send any emails. You’ll find them here instead.',
    empty: 'No emails yet. Sign up in the app, and the confirmation will appear here.',
    open: 'Open the link',
  },
};

export function outboxPage(language: Language, mails: OutboxMail[]): HostedAnswer {
  const texts = TEXTS[language];
  // No time zone is given, so times appear in the zone of the server process.
  const time = new Intl.DateTimeFormat(language, { dateStyle: 'medium', timeStyle: 'short' });
  const items = mails.map(
    (mail) => html`<li><b>${mail.subject}</b><p><small>${mail.to_address} · ${time.format(mail.sent_at)}</small></p>
      <p>${mail.text}</p>${mail.link ? html`<a class="button" href="${mail.link}">${texts.open}</a>` : null}</li>`,
  );
  // An empty list shows a hint instead of an empty ul element.
  return page(language, {
    title: texts.title,
    wide: true,
    body: html`<p>${texts.text}</p>${items.length ? html`<ul>${items}</ul>` : html`<p>${texts.empty}</p>`}`,
  });
}
