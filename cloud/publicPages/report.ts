/**
 * The report page of a tour: its number of visits and the contact requests. It requires the access code that the owner
 * has set.
 */
import { VR_TEXTS } from '../../src/shared/vr/vrTexts.ts';
import type { Cloud } from '../contract.ts';
import { escapeHtml, htmlPage, type Language } from './html.ts';
import { KOREAN_DAY, type PublicPage } from './pageStore.ts';

interface Lead {
  fields: Record<string, string>;
  reservation_at: Date | null;
  reservation_time_zone: string | null;
  reservation_has_time: boolean;
  created_at: Date;
  /** The number of all requests, including those beyond the limit. */
  total: number | string;
}

const DAYS = 30;
const DAY_MS = 24 * 60 * 60 * 1000;
const MAX_LEADS = 500;
const DATE_PARTS = { year: 'numeric', month: 'short', day: 'numeric' } as const;

const TEXTS = {
  ko: {
    title: '투어 리포트',
    enter: '투어를 공개한 분이 알려 준 6자리 접속 코드를 입력해 주세요.',
    code: '접속 코드',
    open: '리포트 열기',
    wrong: '코드가 맞지 않아요.',
    wait: '시도 횟수가 너무 많아요. 15분 뒤에 다시 시도해 주세요.',
    total: '전체 방문',
    leads: '방문자 신청',
    days: '최근 30일',
    noVisits: '방문이 없어요.',
    noLeads: '아직 신청이 없어요.',
    reservation: '방문 예약',
  },
  en: {
    title: 'Tour report',
    enter: 'Enter the 6-digit access code that you got from the owner of the tour.',
    code: 'Access code',
    open: 'Open report',
    wrong: 'Incorrect access code.',
    wait: 'Too many attempts. Try again in 15 minutes.',
    total: 'Visits in total',
    leads: 'Requests',
    days: 'Last 30 days',
    noVisits: 'No visits.',
    noLeads: 'No requests yet.',
    reservation: 'Visit booked for',
  },
} as const;

export function codePage({ title }: PublicPage, language: Language, problem?: 'wrong' | 'wait'): string {
  const texts = TEXTS[language];
  const content = `<h1>${escapeHtml(title || texts.title)}</h1><p>${texts.enter}</p>
<form method="post">
<input name="password" inputmode="numeric" autocomplete="off" maxlength="6" required autofocus aria-label="${texts.code}" placeholder="000000">
<button>${texts.open}</button>
</form>${problem ? `<p role="alert">${texts[problem]}</p>` : ''}`;
  return htmlPage(language, texts.title, content, { notice: true });
}

export async function reportPage({ database, now }: Cloud, page: PublicPage, language: Language): Promise<string> {
  const texts = TEXTS[language];
  const visits = Object.entries(page.visits).sort(([one], [other]) => (one < other ? 1 : -1));
  const leads = await database.sql<Lead>(
    `select fields, reservation_at, reservation_time_zone, reservation_has_time, created_at, count(*) over () as total
       from api.vr_page_leads where publication_id = $1 order by created_at desc limit ${MAX_LEADS}`,
    [page.id],
  );
  const total = visits.reduce((sum, [, count]) => sum + count, 0);
  const lastDayBefore = KOREAN_DAY.format(now() - DAYS * DAY_MS);
  const days = visits
    .filter(([day]) => day > lastDayBefore)
    .map(([day, count]) => `<tr><th scope="row">${day}</th><td>${count}</td></tr>`);
  const content = `<h1>${escapeHtml(page.title || texts.title)}</h1>
<dl class="totals"><div><dt>${texts.total}</dt><dd>${total}</dd></div><div><dt>${texts.leads}</dt><dd>${leads[0]?.total ?? 0}</dd></div></dl>
<h2>${texts.days}</h2>${days.length > 0 ? `<table>${days.join('')}</table>` : `<p>${texts.noVisits}</p>`}
<h2>${texts.leads}</h2>${leads.length > 0 ? `<ol>${leads.map((lead) => leadItem(lead, language)).join('')}</ol>` : `<p>${texts.noLeads}</p>`}`;
  return htmlPage(language, `${page.title || texts.title} — ${texts.title}`, content);
}

function leadItem(lead: Lead, language: Language): string {
  const { fields, created_at: createdAt } = lead;
  const names: Readonly<Record<string, string>> = VR_TEXTS[language].formFields;
  const entries = Object.entries(fields).map(([key, value]) => [names[key] ?? key, value] as const);
  const reservation = reservationText(lead, language);
  if (reservation) entries.push([TEXTS[language].reservation, reservation]);
  const rows = entries.map(([name, value]) => `<dt>${escapeHtml(name)}</dt><dd>${escapeHtml(value)}</dd>`).join('');
  return `<li>${timeText(createdAt, language)}<dl>${rows}</dl></li>`;
}

/** Shows what the visitor has entered. In another time zone, a date without a time could become the day before. */
function reservationText(lead: Lead, language: Language): string | null {
  const { reservation_at: time, reservation_time_zone: timeZone, reservation_has_time: hasTime } = lead;
  if (!time || !timeZone) return time && timeText(time, language);
  return hasTime
    ? timeText(time, language, timeZone)
    : new Intl.DateTimeFormat(language, { ...DATE_PARTS, timeZone }).format(time);
}

/** The default time zone is fixed, because the page has no script that could read the one of its reader. */
function timeText(time: Date, language: Language, timeZone = language === 'ko' ? 'Asia/Seoul' : 'UTC'): string {
  const parts = { ...DATE_PARTS, hour: 'numeric', minute: '2-digit', timeZoneName: 'short' } as const;
  return new Intl.DateTimeFormat(language, { ...parts, timeZone }).format(time);
}
