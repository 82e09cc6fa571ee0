import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button, SegmentedControl, TextField } from '../../ui/index.ts';
import { IMG2STYLE_STYLE_CATEGORIES, STYLE_PRESETS } from '../tools/stylePresets.ts';
import type { StyliseSettings } from '../tools/stylise.ts';
import styles from './panels.module.css';

/** Styles by what they change. */
export function StylePanel({ onRun }: { onRun: (settings: StyliseSettings) => void }) {
  const { t, i18n } = useTranslation(['img2style', 'tools']);
  const [domain, setDomain] = useState('interior');
  const [presetId, setPresetId] = useState<string | null>(null);
  const [wishes, setWishes] = useState('');
  const nameIn = (name: { ko: string; en: string }) => (i18n.language === 'ko' ? name.ko : name.en);
  return (
    <form
      className={styles.stylePanel}
      data-own-pointer
      onSubmit={(event) => {
        event.preventDefault();
        if (presetId) onRun({ presetId, domain, wishes: wishes.trim(), size: '1K' });
      }}
    >
      <header className={styles.heading}>
        <h3>{t('tools:ai.stylise')}</h3>
        <SegmentedControl
          size="xs"
          value={domain}
          onChange={setDomain}
          data={[
            { value: 'interior', label: t('domains.interior') },
            { value: 'architecture', label: t('domains.architecture') },
          ]}
        />
      </header>
      <div className={styles.styles}>
        {IMG2STYLE_STYLE_CATEGORIES.map((category) => (
          <section key={category} aria-label={t(`categories.${category}`)}>
            <h4>{t(`categories.${category}`)}</h4>
            <div>
              {STYLE_PRESETS.filter((preset) => preset.category === category).map(({ id, name, colours }) => (
                <button
                  key={id}
                  type="button"
                  className={styles.style}
                  aria-pressed={id === presetId}
                  onClick={() => setPresetId(id)}
                >
                  <span className={styles.colours} aria-hidden>
                    {colours.map((colour) => (
                      <i key={colour} style={{ background: colour }} />
                    ))}
                  </span>
                  {nameIn(name)}
                </button>
              ))}
            </div>
          </section>
        ))}
      </div>
      <footer className={styles.footer}>
        <TextField
          size="sm"
          aria-label={t('wishes')}
          placeholder={t('wishes')}
          maxLength={500}
          value={wishes}
          onChange={setWishes}
        />
        <Button type="submit" variant="primary" disabled={!presetId}>
          {t('run')}
        </Button>
      </footer>
    </form>
  );
}
