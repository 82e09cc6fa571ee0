import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../shared/ids.ts';
import { isDocumentWindow } from '../../platform/pages/navigation.ts';
import { BackLink, useIsPhone } from '../../ui/index.ts';
import { labelBack, linkBack } from './linkBack.ts';

/**
 * The link to the board that the user came from, or else to the project. A document in its own window has none, and on
 * phones the top bar contains it.
 */
export function DocumentBackLink({ boardId, canvas }: { boardId: ProjectId; canvas: string | null }) {
  const { t } = useTranslation('pages');
  const isPhone = useIsPhone();
  if (isPhone || isDocumentWindow()) return null;
  return <BackLink href={linkBack(boardId, canvas)} label={t(labelBack(boardId, canvas))} />;
}
