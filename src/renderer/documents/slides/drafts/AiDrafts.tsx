import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { MarkupAiDraftSummary } from '../../../../shared/drawing/slideDraft/draftSummary.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { currentExpectedUserId } from '../../../bridge/index.ts';
import { openPageFromHere } from '../../../platform/pages/navigation.ts';
import { useLoaded } from '../../../platform/useLoaded.ts';
import { addToast, Button, confirm } from '../../../ui/index.ts';
import { DRAFT_INVALID, describeSlideError } from '../errorTexts.ts';
import { callDrawings } from '../session/drawingCalls.ts';
import styles from './AiDrafts.module.css';

/** Lists the drafts that AI programs have created for a project. Renders nothing if there are none. */
export function AiDrafts({ boardId }: { boardId: ProjectId }) {
  const { t } = useTranslation('markup');
  const [opening, setOpening] = useState<string | null>(null);
  const [loaded, reload] = useLoaded(async () => {
    const request = { expectedAccountUserId: currentExpectedUserId() ?? '', boardId };
    return (await callDrawings('drawing-document:ai-draft-list', request)).drafts;
  });
  const drafts = loaded.status === 'ready' ? loaded.value : [];
  if (drafts.length === 0) return null;

  async function open(draft: MarkupAiDraftSummary): Promise<void> {
    const openNext = openPageFromHere();
    setOpening(draft.id);
    try {
      const { openDraft } = await import('./openDraft.ts');
      const document = await openDraft(boardId, draft.id, t('aiDrafts.pictureMissing'));
      openNext('slides', { id: boardId, document });
    } catch (error) {
      const isInvalid = codeOf(error) === DRAFT_INVALID;
      addToast({
        type: 'error',
        title: t(isInvalid ? 'aiDrafts.invalid' : 'aiDrafts.failed'),
        message: isInvalid ? messageOf(error).split('\n').slice(0, 3).join('\n') : describeSlideError(error),
      });
    } finally {
      setOpening(null);
      void reload();
    }
  }

  async function discard({ id: draftId, title }: MarkupAiDraftSummary): Promise<void> {
    const isAgreed = await confirm({
      title: t('aiDrafts.discardQuestion', { title }),
      message: t('aiDrafts.discardDetail'),
      confirmLabel: t('aiDrafts.discard'),
      danger: true,
    });
    if (!isAgreed) return;
    const request = { expectedAccountUserId: currentExpectedUserId() ?? '', draftId };
    await callDrawings('drawing-document:ai-draft-discard', request).catch((error: unknown) => {
      console.warn('[slides] a draft could not be discarded:', error);
      addToast({ type: 'error', message: t('errors.unknown') });
    });
    void reload();
  }

  return (
    <section className={styles.drafts} aria-label={t('aiDrafts.title')}>
      <h3>{t('aiDrafts.title')}</h3>
      <ul>
        {drafts.map((draft) => (
          <li key={draft.id}>
            <span>
              {draft.title}
              <small>
                {draft.busy
                  ? t('aiDrafts.busy')
                  : t('aiDrafts.detail', { client: draft.clientName, count: draft.pageCount })}
              </small>
            </span>
            <Button
              size="sm"
              variant="quiet"
              disabled={draft.busy || opening !== null}
              onClick={() => void discard(draft)}
            >
              {t('aiDrafts.discard')}
            </Button>
            <Button size="sm" disabled={draft.busy} busy={opening === draft.id} onClick={() => void open(draft)}>
              {t('aiDrafts.open')}
            </Button>
          </li>
        ))}
      </ul>
    </section>
  );
}
