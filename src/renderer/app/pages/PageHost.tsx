import { type ComponentType, lazy, type ReactNode, Suspense } from 'react';
import { useTranslation } from 'react-i18next';
import { ErrorBoundary } from '../../platform/errors/ErrorBoundary.tsx';
import { importWithRetry } from '../../platform/pages/importWithRetry.ts';
import { openPage, usePlace } from '../../platform/pages/navigation.ts';
import { type PageProps, pageAt } from '../../platform/pages/pageRegistry.ts';
import { Button, Message } from '../../ui/index.ts';

const loaded = new Map<string, ComponentType<PageProps>>();

/** The page that the address names. */
export function PageHost() {
  const { t } = useTranslation();
  const { route, params } = usePlace();
  const Page = pageComponent(route);
  const backHome: ReactNode = route !== 'home' && (
    <Button onClick={() => openPage('home')}>{t('pages.backHome')}</Button>
  );

  if (!Page) return <Message title={t('pages.unknown')}>{backHome}</Message>;
  return (
    <ErrorBoundary key={route} screen={route} wayBack={backHome} onRetry={() => loaded.delete(route)}>
      <Suspense fallback={null}>
        <Page params={params} />
      </Suspense>
    </ErrorBoundary>
  );
}

function pageComponent(route: string): ComponentType<PageProps> | undefined {
  const page = pageAt(route);
  if (!page) return undefined;
  const known = loaded.get(route);
  if (known) return known;
  const Page = lazy(() => importWithRetry(page.load, { label: route }));
  loaded.set(route, Page);
  return Page;
}
