/*
 * Connects the cut-out tool to the common tool page. It can start as soon as there is a source
 * picture, and passes an empty object to the run because the page offers no options.
 */
import { useTranslation } from 'react-i18next';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { ToolPage } from '../kit/page/ToolPage.tsx';
import { useTool } from '../kit/page/useTool.ts';

/** Removes the background around the subject. */
export default function CutOutPage({ params }: PageProps) {
  const { t } = useTranslation('tools');
  const session = useTool('cutOut', params);
  return (
    <ToolPage
      session={session}
      settings={<p>{t('ai.cutOutDetail')}</p>}
      action={{
        label: t('ai.cutOut'),
        isPossible: session.source !== null,
        run: () => void session.run({}),
      }}
    />
  );
}
