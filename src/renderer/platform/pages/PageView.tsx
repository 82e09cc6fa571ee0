/*
 * Looks up the page of a route, loads it the first time it is needed and shows it between an error
 * boundary and a Suspense boundary that stays empty meanwhile. The resulting component is kept in
 * a map of the module, from which a retry removes it. A route without a page leads to a message
 * instead.
 */
import { type ComponentType, Suspense } from 'react';
import { useTranslation } from 'react-i18next';
import { Button, Message } from '../../ui/index.ts';
import { ErrorBoundary } from '../errors/ErrorBoundary.tsx';
import { importWithRetry } from './importWithRetry.ts';
import { loadOnDemand } from './loadOnDemand.tsx';
import { openPage } from './navigation.ts';
import { type PageProps, pageAt } from './pageRegistry.ts';

export interface PageViewProps extends PageProps {
  /** The route of the page. */
  route: string;
}

/**
 * React unmounts a page whose component has a new identity, so renders must share one component
 * per route.
 */
const loaded = new Map<string, ComponentType<PageProps>>();

/** Loads the page of a route on demand and shows it. */
export function PageView({ route, ...props }: PageViewProps) {
  const { t } = useTranslation();
  const Page = pageComponent(route);
  const backHome = route !== 'home' && <Button onClick={() => openPage('home')}>{t('pages.backHome')}</Button>;

  if (!Page) return <Message title={t('pages.unknown')}>{backHome}</Message>;
  // The key gives each route its own boundary, so an error does not carry over to the next page.
  return (
    <ErrorBoundary
      key={route}
      screen={route}
      subject={JSON.stringify(props.params)}
      wayBack={backHome}
      onRetry={() => loaded.delete(route)}
    >
      <Suspense fallback={null}>
        <Page {...props} />
      </Suspense>
    </ErrorBoundary>
  );
}

function pageComponent(route: string): ComponentType<PageProps> | undefined {
  const page = pageAt(route);
  if (!page) return undefined;
  const known = loaded.get(route);
  if (known) return known;
  const Page = loadOnDemand(() => importWithRetry(page.load, { label: route }));
  loaded.set(route, Page);
  return Page;
}
