import { CircleAlert } from 'lucide-react';
import { useCallback, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { Message, Skeleton } from '../../ui/index.ts';
import { saveResult } from '../kit/page/saveResult.ts';
import { ToolPage } from '../kit/page/ToolPage.tsx';
import { changeToolState, pictureKey } from '../kit/page/toolState.ts';
import { useTool } from '../kit/page/useTool.ts';
import { RetouchFields } from '../retouch/RetouchFields.tsx';
import { RetouchPicture } from '../retouch/RetouchPicture.tsx';
import { encodeRetouch } from '../retouch/retouchWork.ts';
import { isNeutral, type RetouchSettings, readRetouchSettings, savedSettings } from '../retouch/settings.ts';
import { useRetouchSource } from '../retouch/useRetouchSource.ts';
import { useSettingsHistory } from '../retouch/useSettingsHistory.ts';

/** Adjusts the light, color and sharpness of a picture without AI. */
export default function RetouchPage({ params }: PageProps) {
  const { t } = useTranslation(['tools', 'aiTools']);
  const session = useTool('retouch', params);
  const { source, assets, tool } = session;
  const settings = useMemo(() => readRetouchSettings(session.settings), [session.settings]);
  const picture = useRetouchSource(assets, source?.assetId ?? null);
  const opened = picture === 'missing' ? null : picture;
  const apply = useCallback(
    (next: RetouchSettings) => changeToolState(tool.id, { settings: savedSettings(next), shown: null }),
    [tool.id],
  );
  const history = useSettingsHistory(settings, apply, [session.restoreId, pictureKey(source)].join(' '));

  async function save(): Promise<void> {
    if (!opened) return;
    const make = () => encodeRetouch({ source: opened.source, settings });
    await session.whileStarting(() => saveResult(session, savedSettings(settings), make));
  }

  return (
    <ToolPage
      session={session}
      settings={
        <RetouchFields opened={opened} boardId={session.boardId} settings={settings} onChange={history.change} />
      }
      stage={
        picture === 'missing' ? (
          <Message icon={CircleAlert} title={t('aiTools:source.missing')} />
        ) : opened ? (
          <RetouchPicture
            key={opened.source.assetId}
            opened={opened}
            name={source?.name || t('ai.retouch')}
            settings={settings}
            history={history}
          />
        ) : (
          <Skeleton width="100%" height="100%" />
        )
      }
      action={{ label: t('adjust.save'), isPossible: opened !== null && !isNeutral(settings), run: () => void save() }}
    />
  );
}
