/** The page that passes the browser's result to the program. All links in mails and all social sign-ins end there. */
export const CALLBACK_PATH = '/auth/callback';
const PROGRAM_LINK = 'tarvexboard://auth/callback';

export interface Redirects {
  /**
   * Returns the address if it belongs to the cloud or the program, otherwise the callback page. Addresses contain
   * tokens, which no other page may receive.
   */
  trusted(wanted: string | null): string;
}

export function createRedirects(address: () => string): Redirects {
  return {
    trusted(wanted) {
      const callbackPage = `${address()}${CALLBACK_PATH}`;
      if (!wanted || !URL.canParse(wanted)) return callbackPage;
      const target = new URL(wanted);
      const plain = `${target.protocol}//${target.host}${target.pathname}`;
      return plain === PROGRAM_LINK || `${plain}/`.startsWith(`${callbackPage}/`) ? target.href : callbackPage;
    },
  };
}

export function withFragment(address: string, values: Record<string, unknown>): string {
  const target = new URL(address);
  target.hash = formEncoded(values);
  return target.href;
}

export function withQuery(address: string, values: Record<string, unknown>): string {
  const target = new URL(address);
  for (const [name, value] of Object.entries(values)) target.searchParams.set(name, String(value));
  return target.href;
}

function formEncoded(values: Record<string, unknown>): string {
  const given = Object.entries(values).filter(([, value]) => value !== null && value !== undefined);
  return new URLSearchParams(given.map(([name, value]) => [name, String(value)])).toString();
}
