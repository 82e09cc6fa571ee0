import { useTranslation } from 'react-i18next';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { Checkbox, Select } from '../../ui/index.ts';
import { ToolPage } from '../kit/page/ToolPage.tsx';
import { useTool } from '../kit/page/useTool.ts';
import { FACE_LIMITS, type ModelSettings, readModelSettings } from '../tools/model.ts';
import { ModelResult } from './model/ModelResult.tsx';
import { storedViews, ViewFields } from './model/ViewFields.tsx';

const AUTOMATIC = 'automatic';

/** Creates a 3D model of the object in a picture. */
export default function ModelPage({ params }: PageProps) {
  const { t } = useTranslation(['tools', 'aiTools']);
  const session = useTool('model', params);
  const settings = readModelSettings(session.settings);
  const { views, faceLimit } = settings;
  const change = (changes: Partial<ModelSettings>) => session.change({ settings: { ...settings, ...changes } });
  const isOn = (name: 'hasTexture' | 'autoScale' | 'quadMesh') => ({
    checked: settings[name],
    onChange: ({ currentTarget: { checked } }: { currentTarget: HTMLInputElement }) => change({ [name]: checked }),
  });
  return (
    <ToolPage
      session={session}
      settings={
        <>
          <ViewFields boardId={session.boardId} views={views} onChange={(next) => change({ views: next })} />
          <Select
            label={t('aiTools:model.detail')}
            allowDeselect={false}
            value={faceLimit ? String(faceLimit) : AUTOMATIC}
            onChange={(value) => change({ faceLimit: Number(value) || null })}
            data={[
              { value: AUTOMATIC, label: t('aiTools:model.automatic') },
              ...FACE_LIMITS.map((count) => ({ value: String(count), label: t('aiTools:model.faces', { count }) })),
            ]}
          />
          <Checkbox label={t('aiTools:model.texture')} {...isOn('hasTexture')} />
          <Checkbox label={t('threed.autoScale')} {...isOn('autoScale')} />
          <Checkbox label={t('threed.quadMesh')} {...isOn('quadMesh')} />
        </>
      }
      result={(result) => <ModelResult session={session} {...result} />}
      action={{
        label: t('threed.make'),
        isPossible: session.source !== null,
        run: () =>
          void session.run(async ({ boardId }) => ({ ...settings, views: await storedViews(views, boardId) }), {
            size: { width: 1, height: 1 },
          }),
      }}
    />
  );
}
