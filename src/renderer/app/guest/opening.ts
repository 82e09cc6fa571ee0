/** Opens the board of a guest link. Asks for a name or a password first if the link requires it. */
import { useCallback, useEffect, useRef, useState } from 'react';
import { GUEST_ROUTES, type GuestOpening, type GuestOpeningRequest } from '../../../shared/board/guestPage.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';

export type GuestAnswers = Pick<GuestOpeningRequest, 'password' | 'name'>;

export interface Opening {
  /** Null until the first answer. "failed" means that the server could not be reached. */
  state: GuestOpening | 'failed' | null;
  /** The name that the guest has used in this tab, so that a changed password doesn't mean typing the name again. */
  guestName: string;
  isBusy: boolean;
  open: (answers?: GuestAnswers) => Promise<void>;
}

/**
 * Returns the token of a link such as "/v/token". Many messengers treat Korean particles right after a link as a part of
 * it, so everything after the token is ignored.
 */
export function tokenOfPath(path: string): string {
  const [, , text = ''] = path.split('/');
  return /^[\w-]{43}/.exec(text)?.[0] ?? text;
}

export function useOpening(token: string): Opening {
  const [state, setState] = useState<Opening['state']>(null);
  const [isBusy, setBusy] = useState(false);
  /** The number of the latest request, so that older answers are ignored. */
  const latest = useRef(0);
  /** What the guest has answered while the board could not be opened, for example because it was full. Retrying sends it. */
  const unsentAnswers = useRef<GuestAnswers>({});

  const open = useCallback(
    async (answers: GuestAnswers = unsentAnswers.current) => {
      latest.current += 1;
      const own = latest.current;
      setBusy(true);
      const ticket = readStored(`guest.${token}`);
      const answer = await request({ token, ...(ticket && { ticket }), ...answers }).catch((error: unknown) => {
        console.warn('[guest] the board could not be opened:', messageOf(error));
        return 'failed' as const;
      });
      if (own !== latest.current) return;
      unsentAnswers.current = answer === 'failed' || answer.status === 'closed' ? answers : {};
      if (answer !== 'failed' && answer.status === 'open') {
        store(`guest.${token}`, answer.ticket);
        if (answer.guest) store(`guest-name.${token}`, answer.guest.name);
      }
      setState(answer);
      setBusy(false);
    },
    [token],
  );
  useEffect(() => void open(), [open]);
  return { state, guestName: readStored(`guest-name.${token}`) ?? '', isBusy, open };
}

async function request(body: GuestOpeningRequest): Promise<GuestOpening> {
  const response = await fetch(GUEST_ROUTES.open, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(body),
  });
  // The token is malformed, so the link does not exist.
  if (response.status === 400) return { status: 'closed', reason: 'missing' };
  if (!response.ok) throw new Error(`http_${response.status}`);
  return (await response.json()) as GuestOpening;
}

/** The ticket and the name are stored for this tab only, so that a reload doesn't ask again. */
const readStored = (key: string): string | null => sessionStorage.getItem(key);

function store(key: string, value: string): void {
  try {
    sessionStorage.setItem(key, value);
  } catch {
    // If the storage is unavailable, a reload asks again.
  }
}
