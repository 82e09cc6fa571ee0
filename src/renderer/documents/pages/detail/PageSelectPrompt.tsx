/*
 * Renders one translated message about selecting a page, with no state of its own.
 */
import { FileText } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Message } from '../../../ui/index.ts';

export function PageSelectPrompt() {
  const { t } = useTranslation('pages');
  return <Message icon={FileText} title={t('selectTitle')} detail={t('selectDesc')} />;
}
