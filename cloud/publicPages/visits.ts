/**
 * Messengers load a shared link to show its title, and search engines read the page. Owners would otherwise see visits
 * before anybody has opened the tour.
 */
const PROGRAMS = /bot[/);-]|crawler|spider|-scrap|preview|facebookexternalhit|^whatsapp\/|\byeti\//i;

export function isVisit({ method, userAgent = '' }: { method?: string | undefined; userAgent?: string | undefined }) {
  return method === 'GET' && !PROGRAMS.test(userAgent);
}
