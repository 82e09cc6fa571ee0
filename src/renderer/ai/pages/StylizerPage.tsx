import { useTranslation } from 'react-i18next';
import { textOf } from '../../../shared/records/looseValues.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { TextField } from '../../ui/index.ts';
import { ToolPage } from '../kit/page/ToolPage.tsx';
import { useTool } from '../kit/page/useTool.ts';

/** Gives a picture the style of a preset. */
export default function StylizerPage({ params }: PageProps) {
  const { t } = useTranslation('img2style');
  const session = useTool('stylise', params);
  const { settings } = session;
  return (
    <ToolPage
      session={session}
      settings={
        <TextField
          label={t('wishes')}
          value={textOf(settings.wishes)}
          onChange={(wishes) => session.change({ settings: { ...settings, wishes } })}
        />
      }
      action={{
        label: t('run'),
        isPossible: session.source !== null,
        run: () => void session.run(settings),
      }}
    />
  );
}
