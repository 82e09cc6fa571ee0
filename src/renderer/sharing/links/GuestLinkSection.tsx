/*
 * Lists the guest links of a project and lets the account create, copy, change and revoke them.
 * useGuestLinks supplies the boards with their links, from which two kinds of rows are drawn:
 * SwitchRow for a board's own url and LinkRow for each entry in its links. A single edited value
 * decides where the form appears, so at most one form is open. After a successful change the list
 * is read again through reload instead of being patched here, so what it shows comes from the
 * hook.
 */
import { Ellipsis, Eye, PencilLine } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PublicBoardLink, PublicBoardLinkCanvas } from '../../../shared/channels/publicBoardLink.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { i18n } from '../../locales/index.ts';
import { ActionMenu, Button, confirm, IconButton, RetryButton, TextButton } from '../../ui/index.ts';
import { deadlineOf } from '../../ui/timeAgo.ts';
import { GuestLinkForm } from './GuestLinkForm.tsx';
import styles from './GuestLinkSection.module.css';
import {
  copyGuestLink,
  disableGuestLink,
  type GuestsOnLink,
  revokeGuestLink,
  updateGuestLink,
  useGuestLinks,
} from './guestLinks.ts';

interface GuestLinkSectionProps {
  boardId: ProjectId;
  /** The links don't work while the project is not shared. */
  isPaused?: boolean;
  /** Runs before a link is created. Return false to cancel. */
  prepare?: () => Promise<boolean>;
}

/** Links that open single boards of the project to people without an account. */
export function GuestLinkSection({ boardId, isPaused = false, prepare = async () => true }: GuestLinkSectionProps) {
  const { t } = useTranslation('share');
  const { state, guests, reload } = useGuestLinks(boardId, { isPaused });
  /** The id of the link whose settings are open, or "new". */
  const [edited, setEdited] = useState<string | null>(null);
  // Renders nothing while loading, so the section appears only once its contents are known.
  if (state === 'loading') return null;
  if (state === 'failed') {
    return (
      <p className={styles.hint} role="alert">
        {t('guestLink.listFailed')} <RetryButton size="sm" onRetry={() => void reload()} />
      </p>
    );
  }
  const { canvases, edit } = state;
  // A board can have a url without any entries in links, so both are checked. Otherwise the note
  // about paused links would be missing for such a board.
  const hasLinks = canvases.some(({ url, links }) => url || links.length);
  // Serves both places where the form can appear. Without an argument it creates a link, and with
  // one it replaces the row of that link. The link prop is left out entirely for a new link.
  const form = (link?: PublicBoardLink) => (
    <GuestLinkForm
      boardId={boardId}
      canvases={canvases}
      hasEditLinks={edit.reason !== 'disabled'}
      prepare={prepare}
      {...(link && { link })}
      onDone={(isChanged) => {
        // The form closes without waiting for the reload, so a changed link can briefly show its
        // former values. Cancelling closes it without a reload.
        setEdited(null);
        if (isChanged) void reload();
      }}
    />
  );
  return (
    <section aria-label={t('guestLink.title')}>
      {edited === 'new' ? form() : <TextButton onClick={() => setEdited('new')}>{t('guestLink.open')}</TextButton>}
      <p className={styles.hint}>{t(edited === 'new' ? 'guestLink.hint' : 'guestLink.purpose')}</p>
      {isPaused && hasLinks && <p className={styles.hint}>{t('guestLink.paused')}</p>}
      <ul className={styles.links}>
        {canvases.map((canvas) => (
          <SwitchRow key={canvas.canvasId} boardId={boardId} canvas={canvas} onChanged={reload} />
        ))}
        {canvases.flatMap((canvas) =>
          canvas.links.map((link) =>
            edited === link.id ? (
              <li key={link.id}>{form(link)}</li>
            ) : (
              <LinkRow
                key={link.id}
                boardId={boardId}
                link={link}
                canvas={canvases.length > 1 ? canvas : null}
                guests={guests.get(link.id)}
                onEdit={() => setEdited(link.id)}
                onChanged={reload}
              />
            ),
          ),
        )}
      </ul>
    </section>
  );
}

interface SwitchRowProps {
  boardId: ProjectId;
  canvas: PublicBoardLinkCanvas;
  /**
   * Called only after a change has succeeded, not if the user declines or the request fails.
   */
  onChanged: () => Promise<void>;
}

/** A view link that older versions of the program created. It has no settings and is valid until it is revoked. */
function SwitchRow({ boardId, canvas: { canvasId, name: board, url }, onChanged }: SwitchRowProps) {
  const { t } = useTranslation('share');
  // Boards without such a link produce no row, so the parent can pass all of them. The check
  // follows the hook, which must run on each render.
  if (!url) return null;
  const name = t('guestLink.names.view');
  const revoke = async () => {
    // The user is asked first, and each step runs only if the one before it returned true. This
    // link is addressed by its board, whereas LinkRow passes a linkId.
    if ((await confirmRevoking(name)) && (await disableGuestLink({ boardId, canvasId }))) await onChanged();
  };
  return (
    <li className={styles.link}>
      <Eye size={18} strokeWidth={1.6} aria-hidden />
      <span className={styles.text}>
        <strong>{name}</strong>
        <span>{`${board} · ${t('guestLink.endless')}`}</span>
      </span>
      <Button size="sm" aria-label={t('guestLink.copyOf', { name })} onClick={() => void copyGuestLink({ url })}>
        {t('link.copy')}
      </Button>
      <Button variant="quiet" size="sm" onClick={() => void revoke()}>
        {t('guestLink.revoke')}
      </Button>
    </li>
  );
}

/**
 * Asks the same question for both kinds of rows. As a plain function it cannot use the translation
 * hook, so it takes the i18n instance, and its keys name the share namespace themselves.
 */
function confirmRevoking(name: string): Promise<boolean> {
  return confirm({
    title: i18n.t('share:guestLink.revokeQuestion', { name }),
    message: i18n.t('share:guestLink.revokeDetail'),
    confirmLabel: i18n.t('share:guestLink.revoke'),
    danger: true,
  });
}

interface LinkRowProps {
  boardId: ProjectId;
  link: PublicBoardLink;
  /** Null if the project has only one board, so that its name is not shown. */
  canvas: PublicBoardLinkCanvas | null;
  /**
   * Undefined if nothing is known about guests on this link. The row then has no line for them.
   */
  guests: GuestsOnLink | undefined;
  onEdit: () => void;
  onChanged: () => Promise<void>;
}

function LinkRow({ boardId, link, canvas, guests, onEdit, onChanged }: LinkRowProps) {
  const { t, i18n } = useTranslation('share');
  // A link without a label is named after its kind. Its details then omit the role, which would
  // only repeat the name.
  const name = link.label || t(`guestLink.names.${link.kind}`);
  const Icon = link.kind === 'edit' ? PencilLine : Eye;
  // Parts that don't apply are null, undefined, false, empty or 0, and the filter drops them
  // before joining. A labelled view link with a password in a project with one board thus shows
  // its role, its expiry and the password note.
  const details = [
    canvas?.name,
    link.label && t(`guestLink.roles.${link.kind}`),
    link.expired ? t('guestLink.expired') : t('guestLink.until', { date: deadlineOf(link.expiresAt, i18n.language) }),
    link.passwordSet && t('guestLink.protected'),
    link.maxGuests && t('guestLink.limited', { count: link.maxGuests }),
  ];
  const revoke = async () => {
    // As in SwitchRow, a refusal or a failed request ends the chain before the reload.
    if ((await confirmRevoking(name)) && (await revokeGuestLink({ boardId, linkId: link.id }))) await onChanged();
  };
  const removePassword = async () => {
    // An explicit null removes the password. Leaving the field out, as the form does when its
    // input is empty, keeps it.
    if (await updateGuestLink({ boardId, linkId: link.id, password: null })) await onChanged();
  };
  // An expired link loses only its copy button. Its menu stays, because the period can still be
  // extended in the settings and the link can be revoked.
  return (
    <li className={styles.link} data-expired={link.expired || undefined}>
      <Icon size={18} strokeWidth={1.6} aria-hidden />
      <span className={styles.text}>
        <strong title={name}>{name}</strong>
        <span>{details.filter(Boolean).join(' · ')}</span>
        {guests && (
          <span className={styles.guests}>
            {guests.names.length
              ? t('guestLink.hereNames', { names: guests.names.join(', ') })
              : t('guestLink.here', { count: guests.count })}
          </span>
        )}
      </span>
      {!link.expired && (
        <Button size="sm" aria-label={t('guestLink.copyOf', { name })} onClick={() => void copyGuestLink(link)}>
          {t('link.copy')}
        </Button>
      )}
      <ActionMenu
        groups={() => [
          {
            entries: [
              { label: t('guestLink.settings'), run: onEdit },
              link.passwordSet && { label: t('guestLink.removePassword'), run: () => void removePassword() },
            ],
          },
          { entries: [{ label: t('guestLink.revoke'), danger: true, run: () => void revoke() }] },
        ]}
      >
        <IconButton icon={Ellipsis} size="sm" label={t('guestLink.menuOf', { name })} />
      </ActionMenu>
    </li>
  );
}
