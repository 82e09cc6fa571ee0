import { type KeyboardEvent, useEffect, useId, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { codeOf } from '../../shared/errors/codedError.ts';
import type { ShareCandidate, ShareTarget } from '../project/access/people.ts';
import { Avatar, addToast, Popover, SearchField, SkeletonRows } from '../ui/index.ts';
import styles from './InviteField.module.css';
import { searchedPerson } from './searchedPerson.ts';

export interface InviteFieldProps {
  target: Pick<ShareTarget, 'kind' | 'search'>;
  /** Replaces the usual label if people can't be found by name. */
  label?: string;
  hint?: string | undefined;
  /** Returns true if the person was invited. */
  invite: (candidate: ShareCandidate) => Promise<boolean>;
}

const TYPING_PAUSE_MS = 250;
/** How long clicks are ignored after other people have appeared in the rows. */
const AIMING_MS = 400;
/** The queries that the server accepts. Two Korean syllables are as specific as three letters. */
const ENOUGH = {
  project: /^.{2,120}$/,
  folder: /^([가-힣]{2}|[^%\\]{3}.{0,117})$/,
  team: /^([가-힣]{2}|.{3,120})$/,
} as const;

type Search = { query: string } & (
  | { status: 'searching' }
  | { status: 'found'; candidates: readonly ShareCandidate[] }
  | { status: 'failed'; code: string | null }
);

/** Searches people while typing. The arrow keys select a result, and Enter invites. */
export function InviteField({ target, label, hint, invite }: InviteFieldProps) {
  const { t } = useTranslation('share');
  const [text, setText] = useState('');
  const [chosen, setChosen] = useState(0);
  /** The addresses that are being invited, or waiting for it, in lower case. */
  const [inviting, setInviting] = useState<readonly string[]>([]);
  /** The text whose results are hidden, because one of them is being invited. */
  const [sentText, setSentText] = useState<string | null>(null);
  const previous = useRef<Promise<unknown>>(Promise.resolve());
  const listId = useId();
  const query = searchedPerson(text);
  const canSearch = ENOUGH[target.kind].test(query) || hasSeveralAddresses(query);
  const search = useSearch(target, canSearch ? query : '');
  const isListOpen = search !== null && text !== sentText;
  const candidates = isListOpen && search.status === 'found' ? search.candidates : [];
  /** False while the list is empty or still shows the results for the previous text. */
  const isCurrent = search?.query === query && search.status !== 'searching';

  /** The query whose results the user sees. Empty if the dialog is closed. */
  const shownQuery = useRef('');
  useEffect(() => {
    shownQuery.current = query;
    return () => {
      shownQuery.current = '';
    };
  }, [query]);

  const emails = candidates.map(({ email }) => email).join(' ');
  const previousEmails = useRef('');
  const replacedAt = useRef(Number.NEGATIVE_INFINITY);
  useEffect(() => {
    if (previousEmails.current && emails) replacedAt.current = performance.now();
    previousEmails.current = emails;
  }, [emails]);

  /** A click right after new results have replaced others was meant for the person who was in that row before. */
  function onClick(candidate: ShareCandidate): void {
    if (performance.now() - replacedAt.current >= AIMING_MS) void ask(candidate);
  }

  async function ask(candidate: ShareCandidate | undefined): Promise<void> {
    if (candidate?.availability === 'available') await inviteOnce(candidate.email, async () => candidate);
  }

  /**
   * Invites an address for which Enter was pressed before its result arrived. Don't wait for the result in the list: the
   * user may already be typing the next address, or closing the dialog.
   */
  async function findAndInvite(address: string): Promise<void> {
    await inviteOnce(address, async () => {
      const found = await runSearch(target, address);
      const candidates = found.status === 'found' ? found.candidates : [];
      const candidate = candidates.find(({ email }) => email.toLowerCase() === address.toLowerCase());
      if (!candidate && shownQuery.current !== address) {
        const isFailed = found.status === 'failed';
        const title = isFailed ? t(failureKeyOf(found)) : t('nobody', { query: address });
        addToast({
          type: 'error',
          title,
          message: isFailed ? address : t(hasSeveralAddresses(address) ? 'oneAddress' : 'nobodyDetail'),
        });
      }
      return candidate?.availability === 'available' ? candidate : null;
    });
  }

  async function inviteOnce(email: string, find: () => Promise<ShareCandidate | null>): Promise<void> {
    const address = email.toLowerCase();
    // If Enter is pressed twice, a failed invitation must not be sent again.
    if (inviting.includes(address)) return;
    setInviting((held) => [...held, address]);
    setSentText(text);
    // The first invitation starts sharing, which can take seconds. The next ones wait, also if the dialog is closed.
    const sending = previous.current.then(async () => {
      const candidate = await find();
      return candidate !== null && invite(candidate);
    });
    previous.current = sending.catch(() => {});
    const isAsked = await sending;
    setInviting((held) => held.filter((one) => one !== address));
    setSentText((held) => (held === text ? null : held));
    // The user may already be typing the next name.
    if (isAsked) setText((held) => (held === text ? '' : held));
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing) return;
    // Before the results arrive, only whole addresses can be invited: the first result for a name could be somebody else.
    const isAddress = query.includes('@');
    // The next name replaces this one, also if the user types it before the invitation was sent.
    if (event.key === 'Enter' && (isCurrent || isAddress) && event.target instanceof HTMLInputElement) {
      event.target.select();
    }
    if (event.key === 'Enter' && !isCurrent && isAddress) {
      event.preventDefault();
      void findAndInvite(query);
      return;
    }
    if (!candidates.length) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) setChosen((chosen + step + candidates.length) % candidates.length);
    else if (event.key === 'Enter') void ask(isCurrent ? candidates[chosen] : undefined);
    else return;
    event.preventDefault();
  }

  return (
    <div>
      <Popover
        opened={isListOpen}
        position="bottom"
        offset={4}
        width="target"
        withRoles={false}
        closeOnEscape={false}
        closeOnClickOutside={false}
      >
        <Popover.Target>
          <SearchField
            label={label ?? t('search')}
            value={text}
            data-autofocus
            autoComplete="off"
            role="combobox"
            aria-expanded={candidates.length > 0}
            aria-controls={listId}
            aria-activedescendant={candidates.length > 0 ? `${listId}-${chosen}` : undefined}
            onChange={(next) => {
              setText(next);
              setChosen(0);
            }}
            onKeyDown={onKeyDown}
          />
        </Popover.Target>
        <Popover.Dropdown className={styles.results}>
          {search?.status === 'searching' && <SkeletonRows count={1} />}
          {search?.status === 'failed' && (
            <p className={styles.nothing} role="alert">
              {t(failureKeyOf(search))}
            </p>
          )}
          {search?.status === 'found' && !candidates.length && (
            <div className={styles.nothing} role="status">
              {hasSeveralAddresses(search.query) ? (
                <p>{t('oneAddress')}</p>
              ) : (
                <>
                  <p>{t('nobody', { query: search.query })}</p>
                  <p className={styles.hint}>{t('nobodyDetail')}</p>
                </>
              )}
            </div>
          )}
          <div role="listbox" id={listId} aria-label={t('results')} hidden={!candidates.length}>
            {candidates.map((candidate, position) => (
              <Candidate
                key={candidate.email}
                id={`${listId}-${position}`}
                candidate={candidate}
                isChosen={position === chosen}
                isBusy={inviting.includes(candidate.email.toLowerCase())}
                onChoose={() => setChosen(position)}
                onInvite={() => onClick(candidate)}
              />
            ))}
          </div>
        </Popover.Dropdown>
      </Popover>
      {hint && <p className={styles.hint}>{hint}</p>}
    </div>
  );
}

interface CandidateProps {
  id: string;
  candidate: ShareCandidate;
  isChosen: boolean;
  isBusy: boolean;
  onChoose: () => void;
  onInvite: () => void;
}

function Candidate({ id, candidate, isChosen, isBusy, onChoose, onInvite }: CandidateProps) {
  const { t } = useTranslation('share');
  const { email, name, picture, availability } = candidate;
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the text field has the focus and handles the keys
    <div
      id={id}
      role="option"
      tabIndex={-1}
      aria-selected={isChosen}
      aria-disabled={availability !== 'available'}
      className={styles.candidate}
      onPointerMove={onChoose}
      onMouseDown={(event) => event.preventDefault()}
      onClick={onInvite}
    >
      <Avatar name={name} picture={picture} size={32} />
      <span className={styles.who}>
        <span className={styles.name}>{name}</span>
        {email !== name && (
          <span className={styles.email} title={email}>
            {email}
          </span>
        )}
      </span>
      <span className={styles.action} data-busy={isBusy || undefined}>
        {t(`availability.${availability}`)}
      </span>
    </div>
  );
}

/** People also paste several addresses from their mail program. */
const hasSeveralAddresses = (query: string) => query.split('@').length > 2;

async function runSearch(target: Pick<ShareTarget, 'search'>, query: string): Promise<Search> {
  // The server finds nobody, and refuses long lists as invalid.
  if (hasSeveralAddresses(query)) return { query, status: 'found', candidates: [] };
  return target.search(query).then(
    (candidates): Search => ({ query, status: 'found', candidates }),
    (error): Search => ({ query, status: 'failed', code: codeOf(error) }),
  );
}

/** The codes differ between projects and folders. */
const failureKeyOf = ({ code }: { code: string | null }) =>
  code?.endsWith('_member_search_rate_limited') ? 'searchTooOften' : 'searchFailed';

/**
 * Returns null without a query. Keeps the previous results until the next ones arrive, so that the list doesn't
 * flicker.
 */
function useSearch(target: Pick<ShareTarget, 'search'>, query: string): Search | null {
  const [search, setSearch] = useState<Search | null>(null);
  useEffect(() => {
    if (!query) return setSearch(null);
    let isWanted = true;
    setSearch((held) => (held?.status === 'found' && held.candidates.length ? held : { query, status: 'searching' }));
    const timer = setTimeout(async () => {
      const found = await runSearch(target, query);
      if (isWanted) setSearch(found);
    }, TYPING_PAUSE_MS);
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [target, query]);
  return query ? search : null;
}
