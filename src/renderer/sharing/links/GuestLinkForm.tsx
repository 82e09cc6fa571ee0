/*
 * Edits the settings of a guest link, either a new one or the one passed as link. The fields are
 * copied into local state when the form mounts, so a later change of the props does not overwrite
 * what the user has typed. On submit, save sends a complete request for a new link, after prepare
 * has agreed, but only the differences for an existing one. A save that returns false leaves the
 * form open with its input, and a successful one ends with onDone(true).
 */
import { useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  MAX_PUBLIC_BOARD_LINK_GUESTS,
  MAX_PUBLIC_BOARD_LINK_LABEL,
  PUBLIC_BOARD_LINK_DAYS,
  PUBLIC_BOARD_LINK_PASSWORD,
  type PublicBoardLink,
  type PublicBoardLinkCanvas,
  type PublicBoardLinkKind,
} from '../../../shared/channels/publicBoardLink.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { openBoards } from '../../project/index.ts';
import { Button, Form, NumberField, PasswordField, SegmentedControl, Select, TextField } from '../../ui/index.ts';
import { scrollIntoDialogView } from '../../ui/scrollIntoDialogView.ts';
import styles from './GuestLinkSection.module.css';
import { createGuestLink, updateGuestLink } from './guestLinks.ts';

interface GuestLinkFormProps {
  boardId: ProjectId;
  /**
   * The boards that a new link can open. The choice is shown only if there are at least two.
   */
  canvases: readonly PublicBoardLinkCanvas[];
  /** False if the server offers only view links. */
  hasEditLinks: boolean;
  /** The link to change. Without it, a new one is created. */
  link?: PublicBoardLink;
  /** Runs before a link is created. Return false to cancel. */
  prepare: () => Promise<boolean>;
  /**
   * Gets true after a successful save, even if nothing differed, and false on cancel.
   */
  onDone: (isChanged: boolean) => void;
}

/**
 * The period option that keeps the current expiry of an existing link. It matches no number of
 * days, so no extension is sent.
 */
const UNCHANGED = 'unchanged';

export function GuestLinkForm({ boardId, canvases, hasEditLinks, link, prepare, onDone }: GuestLinkFormProps) {
  const { t } = useTranslation(['share', 'common']);
  const [canvasId, setCanvasId] = useState(() => {
    // Users share what they see. With the first board as the default, they would publish another one by mistake.
    const shownId = openBoards.get(boardId)?.canvasId;
    // Falls back to the first board if the project is not open or its shown board is not in the
    // list.
    return (canvases.find((canvas) => canvas.canvasId === shownId) ?? canvases[0])?.canvasId ?? '';
  });
  const [kind, setKind] = useState<PublicBoardLinkKind>(link?.kind ?? 'view');
  const [label, setLabel] = useState(link?.label ?? '');
  // A string, because the segmented control works with string values. period turns it back into a
  // number.
  const [days, setDays] = useState<string>(link ? UNCHANGED : '7');
  // Starts empty even if the link has a password. An empty field means no change there, and no
  // password for a new link.
  const [password, setPassword] = useState('');
  // Null stands for no limit entered, which is also what the number field yields when it is
  // cleared.
  const [maxGuests, setMaxGuests] = useState<number | null>(link?.maxGuests ?? null);
  const [isBusy, setBusy] = useState(false);
  // An empty password is not too short, because the field is optional.
  const isPasswordShort = password !== '' && password.length < PUBLIC_BOARD_LINK_PASSWORD.min;
  // Undefined if no offered number of days matches, as with UNCHANGED. The request then has no
  // period at all.
  const period = PUBLIC_BOARD_LINK_DAYS.find((count) => String(count) === days);

  // Resolves to true if the form may close. The limit depends on the link: if it had 5 guests and
  // the field is cleared, the maximum is sent, but if it had no limit, a cleared field sends
  // nothing.
  async function save(): Promise<boolean> {
    // An existing limit cannot be removed, only raised to the maximum.
    const limit = maxGuests ?? (link?.maxGuests ? MAX_PUBLIC_BOARD_LINK_GUESTS : null);
    // Used only for a new link. The limit is tied to the edit kind, so a number that was entered
    // before switching back to view is dropped.
    const common = { ...(password && { password }), ...(kind === 'edit' && limit && { maxGuests: limit }) };
    if (link) {
      // Only send what the user has changed, or this would undo the changes that another manager has just made.
      const changes = {
        ...(label !== link.label && { label }),
        ...(period && { extendDays: period }),
        ...(password && { password }),
        ...(limit && limit !== link.maxGuests && { maxGuests: limit }),
      };
      // Without differences there is no request, and the save counts as successful.
      return Object.keys(changes).length === 0 || updateGuestLink({ boardId, linkId: link.id, ...changes });
    }
    return (
      (await prepare()) &&
      createGuestLink({
        boardId,
        canvasId,
        kind,
        ...(label.trim() && { label }),
        ...(period && { days: period }),
        ...common,
      })
    );
  }

  // Scroll the form into view: in a long dialog, its buttons would be hidden.
  const form = useRef<HTMLFormElement>(null);
  // Runs once after mounting and before the browser paints, so later renders don't move the dialog
  // while the user is typing.
  useLayoutEffect(() => {
    if (form.current) scrollIntoDialogView(form.current);
  }, []);

  return (
    <Form
      ref={form}
      className={styles.form}
      aria-label={t(link ? 'guestLink.settings' : 'guestLink.open')}
      onSubmit={async () => {
        // No message is needed here, because the password field already shows the error.
        if (isPasswordShort) return;
        setBusy(true);
        const isSaved = await save();
        setBusy(false);
        // On failure the form stays, so that the user can try again without filling it in anew.
        if (isSaved) onDone(true);
      }}
    >
      {!link && canvases.length > 1 && (
        <Select
          label={t('guestLink.board')}
          allowDeselect={false}
          data={canvases.map((canvas) => ({ value: canvas.canvasId, label: canvas.name }))}
          value={canvasId}
          onChange={(id) => id && setCanvasId(id)}
        />
      )}
      {!link && hasEditLinks && (
        <SegmentedControl
          fullWidth
          aria-label={t('guestLink.role')}
          data={(['view', 'edit'] as const).map((value) => ({ value, label: t(`guestLink.roles.${value}`) }))}
          value={kind}
          onChange={(value) => setKind(value as PublicBoardLinkKind)}
        />
      )}
      <TextField
        label={t('guestLink.label')}
        placeholder={t('guestLink.labelExample')}
        maxLength={MAX_PUBLIC_BOARD_LINK_LABEL}
        value={label}
        onChange={setLabel}
      />
      <div>
        <span className={styles.caption}>{t(link ? 'guestLink.extend' : 'guestLink.period')}</span>
        <SegmentedControl
          fullWidth
          aria-label={t(link ? 'guestLink.extend' : 'guestLink.period')}
          data={[
            ...(link ? [{ value: UNCHANGED, label: t('guestLink.keepPeriod') }] : []),
            ...PUBLIC_BOARD_LINK_DAYS.map((count) => ({ value: String(count), label: t('guestLink.days', { count }) })),
          ]}
          value={days}
          onChange={setDays}
        />
      </div>
      <div className={styles.pair}>
        <PasswordField
          label={t('guestLink.password')}
          placeholder={t(link?.passwordSet ? 'guestLink.keepPassword' : 'guestLink.optional')}
          autoComplete="new-password"
          maxLength={PUBLIC_BOARD_LINK_PASSWORD.max}
          value={password}
          error={isPasswordShort ? t('guestLink.passwordShort', { count: PUBLIC_BOARD_LINK_PASSWORD.min }) : null}
          onChange={setPassword}
        />
        {kind === 'edit' && (
          <NumberField
            label={t('guestLink.maxGuests')}
            placeholder={String(MAX_PUBLIC_BOARD_LINK_GUESTS)}
            min={1}
            max={MAX_PUBLIC_BOARD_LINK_GUESTS}
            clampBehavior="strict"
            allowDecimal={false}
            value={maxGuests ?? ''}
            onChange={(value) => setMaxGuests(typeof value === 'number' ? value : null)}
          />
        )}
      </div>
      <div className={styles.actions}>
        <Button onClick={() => onDone(false)}>{t('common:actions.cancel')}</Button>
        <Button type="submit" variant="primary" busy={isBusy}>
          {t(link ? 'guestLink.save' : 'guestLink.create')}
        </Button>
      </div>
    </Form>
  );
}
