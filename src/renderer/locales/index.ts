/**
 * The texts of the screens: one file a namespace and language, `ko/<namespace>.ts` and `en/<namespace>.ts`. A screen
 * asks `useTranslation('<namespace>')` and its texts arrive with it; "common" is always there.
 */
import i18n, { type BackendModule, type ParseKeys, type ResourceKey, type ResourceNamespaceMap } from 'i18next';
import { initReactI18next } from 'react-i18next';
import { languageSetting } from './language.ts';

/** A text's full name, for tables of texts: "common:actions.cancel". */
export type TextKey = {
  [Namespace in keyof ResourceNamespaceMap]: `${Namespace}:${ParseKeys<[Namespace]> & string}`;
}[keyof ResourceNamespaceMap];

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

/** For a key that comes out of a table. Its namespace must have arrived, which "common" always has. */
export function textOf(key: TextKey, values?: Record<string, unknown>): string {
  return String(i18n.t(key as 'common:actions.close', { ...values }));
}

export { i18n };
