import { AppWindow, FileText, type LucideIcon, Presentation } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { addToast, Button, Dialog, Progress } from '../../../ui/index.ts';
import type { Omission, OmissionKind } from '../../presentation/editable/omissions.ts';
import styles from './DeckDialog.module.css';
import { slideImportMessage } from './deckMessage.ts';
import type { DeckImport } from './importDeck.ts';
import { isEditableDeck } from './isDeck.ts';
import { type DeckPlace, useDeckImport } from './useDeckImport.ts';

export interface DeckDialogProps extends DeckPlace {
  files: readonly File[];
  /** Adds a button that keeps the files as they are. Without it, the import starts immediately. */
  onKeep?: (() => void) | undefined;
  /** Adds the files to the project as PowerPoint files, which other programs can edit. */
  onAddAsOffice?: (() => void) | undefined;
  onMade?: (made: DeckImport) => void;
  /** Not needed if the pages are added to slides that are already open. */
  onOpen?: (documentId: string) => void;
  onClose: () => void;
}

/** Asks whether presentations should become slides, imports them, and lists what could not be imported. */
export function DeckDialog({
  files,
  boardId,
  session,
  onKeep,
  onAddAsOffice,
  onMade,
  onOpen,
  onClose,
}: DeckDialogProps) {
  const { t } = useTranslation(['slideCards', 'markup', 'common']);
  const { state, start, cancel } = useDeckImport({ boardId, session }, (made) => onMade?.(made));
  const hasStarted = useRef(false);

  async function make(): Promise<void> {
    if (hasStarted.current) return;
    hasStarted.current = true;
    const end = await start(files);
    if (end.status !== 'done' || end.failed.length || end.made.some(hasNotes)) return;
    onClose();
    const [first] = end.made;
    if (!first) return;
    if (!onKeep && onOpen) return onOpen(first.id);
    const actions = onOpen ? [{ label: t('deck.open'), onClick: () => onOpen(first.id) }] : [];
    addToast({ type: 'success', message: messageOf(end.made), actions });
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: the import must only start once
  useEffect(() => {
    if (!onKeep) void make();
  }, []);

  const [file] = files;
  if (state.status === 'idle') {
    const question =
      files.length > 1 ? t('deck.questionMany', { count: files.length }) : t('deck.question', { name: file?.name });
    const choose = (run: (() => void) | undefined) => () => {
      onClose();
      run?.();
    };
    return (
      <Dialog open={onKeep !== undefined} onClose={onClose} title={question} width={onAddAsOffice ? 640 : 460}>
        <div className={styles.choices}>
          <Choice
            icon={Presentation}
            label={t('deck.make')}
            hint={t(files.some(isEditableDeck) ? 'deck.makeHint' : 'deck.makeFlatHint')}
            onChoose={() => void make()}
          />
          <Choice icon={FileText} label={t('deck.keep')} hint={t('deck.keepHint')} onChoose={choose(onKeep)} />
          {onAddAsOffice && (
            <Choice
              icon={AppWindow}
              label={t('deck.office')}
              hint={t('deck.officeHint')}
              onChoose={choose(onAddAsOffice)}
            />
          )}
        </div>
      </Dialog>
    );
  }
  if (state.status === 'working') {
    const { name, step, done, total } = state.progress;
    return (
      <Dialog
        open
        insistent
        onClose={cancel}
        title={t('deck.make')}
        actions={<Button onClick={cancel}>{t('common:actions.cancel')}</Button>}
      >
        <Progress
          label={t(`deck.${step}`, { name })}
          percent={total ? (done / total) * 100 : null}
          {...(total && { detail: t('deck.progress', { done, total }) })}
        />
      </Dialog>
    );
  }
  const { made, failed } = state;
  const [first] = made;
  return (
    <Dialog
      open
      onClose={onClose}
      title={first ? messageOf(made) : t('deck.make')}
      width={480}
      actions={
        <>
          <Button onClick={onClose}>{t('common:actions.close')}</Button>
          {first && onOpen && (
            <Button
              variant="primary"
              onClick={() => {
                onClose();
                onOpen(first.id);
              }}
            >
              {t('deck.open')}
            </Button>
          )}
        </>
      }
    >
      {failed.map(({ name, reason }) => (
        <div key={name} role="alert" className={styles.report}>
          <p className={styles.heading}>{t('deck.failed', { name })}</p>
          <p>{reason}</p>
        </div>
      ))}
      {made.map(
        ({ title, isFlat }) =>
          isFlat && (
            <p key={title} className={styles.report}>
              {t('deck.flat', { name: title })}
            </p>
          ),
      )}
      {made.map((slides) => slides.omissions.length > 0 && <Omissions key={slides.title} slides={slides} />)}
    </Dialog>
  );
}

function hasNotes({ omissions, isFlat }: DeckImport): boolean {
  return omissions.length > 0 || isFlat === true;
}

function messageOf(made: readonly DeckImport[]): string {
  return slideImportMessage(
    made.map(({ title, pages, omissions }) => ({
      title,
      ...(pages && { pages }),
      missingPictures: omissions.filter(({ kind }) => kind === 'picture' || kind === 'pictureFormat').length,
    })),
  );
}

interface ChoiceProps {
  icon: LucideIcon;
  label: string;
  hint: string;
  onChoose: () => void;
}

function Choice({ icon: Icon, label, hint, onChoose }: ChoiceProps) {
  return (
    <button type="button" className={styles.choice} onClick={onChoose}>
      <Icon size={24} strokeWidth={1.4} aria-hidden />
      <strong>{label}</strong>
      <span>{hint}</span>
    </button>
  );
}

function Omissions({ slides: { title, omissions } }: { slides: DeckImport }) {
  const { t } = useTranslation('slideCards');
  return (
    <div className={styles.report}>
      <p className={styles.heading}>{t('deck.omitted', { name: title })}</p>
      <ul>
        {[...slidesByKind(omissions)].map(([kind, numbers]) => (
          <li key={kind}>
            <span>{t(`omissions.${kind}`)}</span>
            <small>{t('deck.onSlides', { slides: shortList(numbers) })}</small>
          </li>
        ))}
      </ul>
    </div>
  );
}

export function slidesByKind(omissions: readonly Omission[]): Map<OmissionKind, number[]> {
  const slides = new Map<OmissionKind, number[]>();
  for (const { kind, slide } of omissions) slides.set(kind, [...new Set([...(slides.get(kind) ?? []), slide])]);
  return slides;
}

const MOST_NUMBERS = 8;

function shortList(numbers: readonly number[]): string {
  const shown = numbers.slice(0, MOST_NUMBERS).join(', ');
  return numbers.length > MOST_NUMBERS ? `${shown}…` : shown;
}
