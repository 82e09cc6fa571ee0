/**
 * The texts of the screens: one file a namespace and language, `ko/<namespace>.ts` and `en/<namespace>.ts`. A screen
 * asks `useTranslation('<namespace>')` and its texts arrive with it; "common" is always there.
 */
import i18n, { type BackendModule, type ParseKeys, type ResourceKey, type ResourceNamespaceMap } from 'i18next';
import { initReactI18next } from 'react-i18next';
import * as limits from '../../shared/limits.ts';

export type TextNamespace = keyof ResourceNamespaceMap;

/** A text's full name, for tables of texts: "common:actions.cancel". */
export type TextKey = {
  [Namespace in TextNamespace]: `${Namespace}:${ParseKeys<[Namespace]> & string}`;
}[TextNamespace];

const NAMESPACE_OF_FILE = /([^/]+)\.ts$/;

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

interface LanguageSetting {
  value(): string;
  subscribe(listener: () => void): unknown;
}

/** Resolves when the texts of the first screen are loaded. From then on the screens follow the setting. */
export async function startTexts(language: LanguageSetting, namespaces: TextNamespace[] = []): Promise<void> {
  const follow = async () => {
    await i18n.changeLanguage(language.value());
    document.documentElement.lang = language.value();
  };
  await i18n
    .use(textFiles)
    .use(initReactI18next)
    .init({
      lng: language.value(),
      supportedLngs: ['ko', 'en'],
      fallbackLng: false,
      ns: ['common', ...namespaces],
      defaultNS: 'common',
      interpolation: { escapeValue: false, defaultVariables: limits },
    });
  i18n.services.formatter?.add('size', (bytes, language) => sizeLimitText(bytes, language ?? 'ko'));
  language.subscribe(() => void follow());
  // The setting may have changed while the texts were loading.
  await follow();
}

/** Returns "20 MB" or "2 GB". */
function sizeLimitText(bytes: number, language: string): string {
  const [unit, size] = bytes < 1e9 ? (['megabyte', 1024 ** 2] as const) : (['gigabyte', 1024 ** 3] as const);
  const format = new Intl.NumberFormat(language, { style: 'unit', unit, maximumFractionDigits: 0 });
  return format.format(bytes / size);
}

/**
 * Loads the texts of all screens, so that none has to wait for its own. React would show the screen at least 300 ms
 * late.
 */
export async function loadAllTexts(): Promise<void> {
  if (!i18n.isInitialized) await new Promise((resolve) => i18n.on('initialized', resolve));
  const names = Object.keys(files).map((path) => NAMESPACE_OF_FILE.exec(path)?.[1] ?? '');
  await i18n.loadNamespaces([...new Set(names)]);
}

/** For code that gets its texts from whoever calls it. */
export type Translate = typeof textOf;

/** For a key that comes out of a table. Its namespace must have arrived, which "common" always has. */
export function textOf(key: TextKey, values?: Record<string, unknown>): string {
  return String(i18n.t(key as 'common:actions.close', { ...values }));
}

export { i18n };
