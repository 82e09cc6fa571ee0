import { Sparkles } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { accountAssets } from '../../project/pictures/accountAssets.ts';
import { Message, TextArea } from '../../ui/index.ts';
import fields from '../board/CreateFields.module.css';
import { AspectChoice, ModelChoice, References } from '../board/CreateFields.tsx';
import { sizeOfAspect } from '../board/places.ts';
import { ToolPage } from '../kit/page/ToolPage.tsx';
import { useTool } from '../kit/page/useTool.ts';
import { type CreateSettings, createModelsOn, readCreateSettings } from '../tools/create.ts';

/** Pictures from words. */
export default function TextToImagePage({ params }: PageProps) {
  const { t } = useTranslation('textToImage');
  const session = useTool('create', params);
  const { boardId } = session;
  const settings = readCreateSettings(session.settings, createModelsOn(boardId));
  const change = (changes: Partial<CreateSettings>) => session.change({ settings: { ...settings, ...changes } });
  const choices = { boardId, settings, onChange: change };
  return (
    <ToolPage
      session={session}
      settings={
        <>
          <TextArea
            label={t('prompt')}
            placeholder={t('placeholder')}
            minRows={5}
            maxRows={12}
            value={settings.prompt}
            onChange={(prompt) => change({ prompt })}
          />
          <div className={fields.choices}>
            <ModelChoice {...choices} />
            <AspectChoice {...choices} />
            <References {...choices} assets={accountAssets} offered={null} />
          </div>
        </>
      }
      empty={<Message icon={Sparkles} title={t('canvasEmpty')} detail={t('canvasEmptyDetail')} />}
      action={{
        label: t('generate'),
        isPossible: settings.prompt.trim() !== '',
        run: () => void session.run(settings, { size: sizeOfAspect(settings.aspectRatio) }),
      }}
    />
  );
}
