/** Messages that visitors see instead of a tour. */
import { htmlPage, type Language } from './html.ts';

export type Notice = 'missing' | 'paused' | 'expired';

const STATUS: Readonly<Record<Notice, number>> = { missing: 404, paused: 503, expired: 410 };
const TEXTS: Readonly<Record<Language, Record<Notice, readonly [title: string, detail: string]>>> = {
  ko: {
    missing: ['페이지를 찾을 수 없어요', '주소를 다시 확인해 주세요.'],
    paused: ['지금은 볼 수 없는 투어예요', '잠시 공개를 멈췄어요. 나중에 다시 방문해 주세요.'],
    expired: ['공개 기간이 끝난 투어예요', '투어를 보내 준 분에게 새 주소를 문의해 주세요.'],
  },
  en: {
    missing: ['Page not found', 'Check the address.'],
    paused: ['This tour is paused', 'It isn’t available right now. Try again later.'],
    expired: ['This tour is no longer online', 'Ask the person who sent it for a new address.'],
  },
};

export function noticePage(notice: Notice, language: Language): { status: number; html: string } {
  const [title, detail] = TEXTS[language][notice];
  return {
    status: STATUS[notice],
    html: htmlPage(language, title, `<h1>${title}</h1><p>${detail}</p>`, { notice: true }),
  };
}
