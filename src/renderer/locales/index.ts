/**
 * The texts of the screens: one file a namespace and language, `ko/<namespace>.ts` and `en/<namespace>.ts`. A screen
 * asks `useTranslation('<namespace>')` and its texts arrive with it; "common" is always there.
 */
import i18n, { type BackendModule, type ResourceKey } from 'i18next';
import { initReactI18next } from 'react-i18next';
import { languageSetting } from './language.ts';

const files = import.meta.glob<{ default: ResourceKey }>('./{ko,en}/*.ts');

const textFiles: BackendModule = {
  type: 'backend',
  init() {},
  async read(language, namespace) {
    const load = files[`./${language}/${namespace}.ts`];
    if (!load) throw new Error(`No texts for ${language}/${namespace}`);
    return (await load()).default;
  },
};

/** Resolves when the first screen can be worded. */
export async function startTexts(): Promise<void> {
  const follow = async () => {
    await i18n.changeLanguage(languageSetting.value());
    document.documentElement.lang = languageSetting.value();
  };
  await i18n
    .use(textFiles)
    .use(initReactI18next)
    .init({
      lng: languageSetting.value(),
      supportedLngs: ['ko', 'en'],
      fallbackLng: false,
      ns: ['common'],
      defaultNS: 'common',
      interpolation: { escapeValue: false },
    });
  document.documentElement.lang = languageSetting.value();
  languageSetting.subscribe(() => void follow());
}

export { i18n };
