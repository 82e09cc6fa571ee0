import { useTranslation } from 'react-i18next';
import type { SymbolLanguage } from '../symbols/symbolCatalog.ts';
import styles from './SymbolLanguageToggles.module.css';

interface SymbolLanguageTogglesProps {
  current: SymbolLanguage;
  disabled?: boolean;
  onChange: (language: SymbolLanguage) => void;
}

const LANGUAGES = [
  { language: 'ko', name: 'boardSymbols.langKo', short: 'boardSymbols.langKoShort' },
  { language: 'en', name: 'boardSymbols.langEn', short: 'boardSymbols.langEnShort' },
] as const;

export function SymbolLanguageToggles({ current, disabled = false, onChange }: SymbolLanguageTogglesProps) {
  const { t } = useTranslation('canvas');
  return LANGUAGES.map(({ language, name, short }) => (
    <button
      key={language}
      type="button"
      className={styles.toggle}
      disabled={disabled}
      aria-pressed={language === current}
      aria-label={`${t('boardSymbols.lang')} · ${t(name)}`}
      title={`${t('boardSymbols.lang')} · ${t(name)}`}
      onClick={() => language !== current && onChange(language)}
    >
      <span className="board-symbol-toolbar-lang">{t(short)}</span>
    </button>
  ));
}
