import { useContext } from 'react';
import { useTranslation } from 'react-i18next';
import { type HelpGuide, HelpGuideContext } from '../../home/help/helpGuideContext.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import { Button, Switch } from '../../ui/index.ts';
import { SettingsRow } from './SettingsRow.tsx';

export function HelpGuideRow() {
  const guide = useContext(HelpGuideContext);
  return guide && <Row guide={guide} />;
}

function Row({ guide }: { guide: HelpGuide }) {
  const { t } = useTranslation('help');
  const restart = () => {
    guide.restart();
    openPage('home');
  };
  return (
    <SettingsRow label={t('settings.rowTitle')} action={<Button onClick={restart}>{t('settings.restart')}</Button>}>
      <Switch
        size="sm"
        aria-label={t('settings.rowTitle')}
        checked={guide.on}
        onChange={(event) => guide.setOn(event.currentTarget.checked)}
      />
    </SettingsRow>
  );
}
