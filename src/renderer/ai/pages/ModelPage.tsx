import { useTranslation } from 'react-i18next';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { Checkbox } from '../../ui/index.ts';
import { ToolPage } from '../kit/page/ToolPage.tsx';
import { useTool } from '../kit/page/useTool.ts';
import { readModelSettings } from '../tools/model.ts';

/** A 3D model of what a picture shows. */
export default function ModelPage({ params }: PageProps) {
  const { t } = useTranslation('tools');
  const session = useTool('model', params);
  const settings = readModelSettings(session.settings);
  const change = (changes: object) => session.change({ settings: { ...settings, ...changes } });
  return (
    <ToolPage
      session={session}
      settings={
        <>
          <Checkbox
            label={t('threed.autoScale')}
            checked={settings.autoScale}
            onChange={({ currentTarget: { checked } }) => change({ autoScale: checked })}
          />
          <Checkbox
            label={t('threed.quadMesh')}
            checked={settings.quadMesh}
            onChange={({ currentTarget: { checked } }) => change({ quadMesh: checked })}
          />
        </>
      }
      action={{
        label: t('threed.make'),
        isPossible: session.source !== null,
        run: () => void session.run(settings),
      }}
    />
  );
}
